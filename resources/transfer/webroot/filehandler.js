// Files from and to the device.
'use strict';

function downloadFile(name) {
    add(document.createDocumentFragment(), 'a', {href: encodeURIComponent(name) + '?dl=yes', download: name}).click();
}

// Files that have arrived since the folder was listed.
const unlisted = new Set();

// While a mouse rests on a row, newer lists wait: a click means the row that was seen.
let isPointedAt = false, newerList = null;

function showNewerList() {
    if (newerList) byId('filesContent').replaceWith(newerList);
    newerList = null;
}

function followMouse({pointerType, type, target}) {
    if (pointerType === 'touch') return;
    isPointedAt = type === 'pointerover' && target.closest('.filesTable tbody tr') !== null;
    if (!isPointedAt) showNewerList();
}
document.addEventListener('pointerover', followMouse);
document.documentElement.addEventListener('pointerleave', followMouse);

// Shows the folder as it is now, after `request` if there is one, without leaving the page.
async function refreshListing(request) {
    const listed = [...unlisted];
    try {
        const answer = await fetch(document.baseURI, request);
        if (answer.status === 404) return location.assign('..');  // somebody has removed this folder
        const page = new DOMParser().parseFromString(await answer.text(), 'text/html');
        newerList = page.getElementById('filesContent');
        if (request || !isPointedAt) showNewerList();
        const notice = byId('notice'), wasCut = notice.textContent === byId('file-uploader').dataset.cut;
        if (request || wasCut) notice.replaceWith(page.getElementById('notice'));
        for (const name of listed) unlisted.delete(name);
    } catch {
        byId('notice').textContent = byId('file-uploader').dataset.cut;
    }
}

const results = {'{success:1}': 'stored', '{success:2}': 'taken'};

// One file's row in the uploader, and its way to the device.
class Upload {
    constructor(file, list, texts) {
        Object.assign(this, {file, texts, key: '', request: new XMLHttpRequest(), isOver: false});
        this.row = add(list, 'li');
        add(this.row, 'span', {className: 'name', textContent: file.name});
        this.cancel = add(this.row, 'button', {textContent: '×', title: texts.cancel, ariaLabel: texts.cancel});
        this.bar = add(this.row, 'progress', {value: 0});
        this.status = add(this.row, 'span', {className: 'status', textContent: texts.waiting});
        this.cancel.onclick = () => {
            this.request.abort();
            this.end('cancelled');
        };
    }

    end(result) {
        this.isOver = true;
        if (result === 'stored') unlisted.add(this.file.name);
        this.row.className = result;
        this.status.textContent = this.texts[result];
        this.cancel.remove();
        this.bar.remove();
    }

    // A phone that sleeps loses its connections. It waits for a new one, asks what has become of the file, and sends it
    // again. But one that can't be read ends them too, and others wait behind it.
    async send() {
        const mostTries = 5;
        if (!this.isOver && this.file.size > this.texts.longest) this.end('large');
        for (let tries = 1; !this.isOver; await this.pause()) {
            const room = await this.ask();
            if (this.isOver) return;
            if (room === null) continue;
            if (results[room]) return this.end(results[room]);
            if (this.file.size > room) return this.end('full');
            const result = await this.post();
            if (this.isOver) return;
            if (result !== 'cut' || tries++ === mostTries) return this.end(result);
        }
    }

    // For the room on the device, unless the name is taken or the file has arrived. The device says so too when a file
    // comes, but only after it has read the whole of it.
    async ask() {
        const question = `?room=${encodeURIComponent(this.file.name)}&upload=${this.key}`;
        return fetch(question).then(answer => answer.text()).catch(() => null);
    }

    post() {
        const request = this.request;
        // Each try has its own: a question about the last one ends what is left of it, and may arrive late.
        this.key = String(Math.random());
        request.open('POST', document.baseURI);
        request.setRequestHeader('Content-Type', 'application/octet-stream');
        request.setRequestHeader('X-File-Name', encodeURIComponent(this.file.name));
        request.setRequestHeader('X-Folder', encodeURIComponent(document.body.dataset.folder));
        request.setRequestHeader('X-Upload', this.key);
        request.upload.onprogress = ({loaded, total}) => {
            this.bar.value = total ? loaded / total : 1;
            this.status.textContent = Math.floor(this.bar.value * 100) + ' %';
        };
        return new Promise(resolve => {
            request.onloadend = () => resolve(request.status ? results[request.responseText] ?? 'failed' : 'cut');
            request.send(this.file);
        });
    }

    pause() {
        this.status.textContent = this.texts.cut;
        return new Promise(resolve => setTimeout(resolve, 1000));
    }
}

const qq = {};

// Takes the files that are chosen, or dropped anywhere on the page, and sends them one after the other.
qq.FileUploader = class {
    constructor({element}) {
        this.texts = element.dataset;
        this.queue = Promise.resolve();
        this.nextLook = 0;

        const zone = add(element, 'div', {className: 'zone'});
        add(zone, 'p', {textContent: this.texts.drop});
        const chooser = add(zone, 'input', {type: 'file', multiple: true, hidden: true});
        add(zone, 'button', {textContent: this.texts.choose, onclick: () => chooser.click()});
        this.list = add(element, 'ul', {ariaLive: 'polite'});

        chooser.onchange = () => {
            for (const file of chooser.files) this.enqueue(file);
            chooser.value = '';
        };
        document.ondragover = event => {
            event.preventDefault();
            zone.classList.add('over');
        };
        document.ondragleave = () => zone.classList.remove('over');
        document.ondrop = event => {
            event.preventDefault();
            zone.classList.remove('over');
            for (const item of event.dataTransfer.items) {
                if (item.kind !== 'file') continue;
                const upload = this.enqueue(item.getAsFile());
                if (item.webkitGetAsEntry()?.isDirectory) upload.end('folder');
            }
        };
        window.onbeforeunload = event => {
            if (this.list.querySelector('progress')) event.preventDefault();
        };
    }

    enqueue(file) {
        // A new try takes the place of what is left of the last one.
        for (const row of [...this.list.children]) {
            if (!row.querySelector('progress') && row.firstChild.textContent === file.name) row.remove();
        }
        const upload = new Upload(file, this.list, this.texts);
        this.queue = this.queue.then(() => upload.send()).then(() => this.showStored());
        return upload;
    }

    // Whoever sends a thousand photos doesn't wait for a thousand listings: the larger the folder, the longer each takes.
    async showStored() {
        const isLast = !this.list.querySelector('progress');
        if (unlisted.size === 0 || !(isLast || Date.now() > this.nextLook)) return;
        const began = Date.now();
        await refreshListing();
        this.nextLook = Date.now() + 20 * (Date.now() - began);
    }
};
