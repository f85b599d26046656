// The dialog that renames, makes a folder or deletes. Its form is posted, and the answer is the folder's page.
'use strict';

function closeModal() {
    document.body.classList.remove('asking');
    byId('modal-cancel')?.remove();
}

// mode: 0 rename, 1 create a folder, 2 delete. isFile: 0 or 1.
function modalPopup(name, mode, isFile) {
    const texts = byId('modal-content').dataset;
    const deletes = mode === 2;
    const question = (isFile ? texts.deleteFile : texts.deleteFolder).replace('%1', () => name);
    closeModal();
    byId('modal-title').textContent = [texts.rename, texts.create, texts.delete][mode];
    byId('modal-text').textContent = deletes ? question : name;
    byId('ID').value = name;
    Object.assign(byId('submitButton'), {value: deletes ? texts.delete : texts.ok, className: deletes ? 'danger' : ''});

    byId('modal-field').replaceChildren();
    const field = add(byId('modal-field'), 'input', {
        type: deletes ? 'hidden' : 'text',
        name: ['renameFile', 'createFolder', 'deleteFile'][mode],
        value: name,
        required: true,
        autocomplete: 'off',
        ariaLabel: byId('modal-title').textContent,
    });
    const form = document.forms.input;
    const cancel = add(form, 'button', {id: 'modal-cancel', type: 'button', textContent: texts.cancel, onclick: closeModal});
    form.onsubmit = submitInPlace;

    document.body.classList.add('asking');
    if (deletes) return cancel.focus();
    const ending = isFile ? name.lastIndexOf('.') : -1;
    field.focus();
    field.setSelectionRange(0, ending > 0 ? ending : name.length);
}

// Leaving the page would end the uploads that run.
function submitInPlace(event) {
    event.preventDefault();
    closeModal();
    refreshListing({method: 'POST', body: new URLSearchParams(new FormData(event.target))});
}

document.addEventListener('keydown', event => event.key === 'Escape' && closeModal());
