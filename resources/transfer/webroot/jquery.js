// What the page's other scripts share. Texts come from the page's data attributes, in the device's language.
'use strict';

const byId = id => document.getElementById(id);

// A new element at the end of `parent`.
function add(parent, tag, properties = {}) {
    return parent.appendChild(Object.assign(document.createElement(tag), properties));
}
