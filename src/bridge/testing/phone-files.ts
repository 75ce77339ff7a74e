/*
 * Keeps the files as a map from full path to bytes and time, with the known folders in a set
 * beside it, and answers the plugin's calls from these two. Writing and appending share one
 * routine that stores a fresh array under the name; reading, listing and renaming work on the same
 * map. Whether a call goes wrong is asked of `disk.fault` while the call runs, so a test can
 * replace that function at any time after creating the disk. `put`, `text` and `age` reach the map
 * directly, past the plugin and its faults.
 */
import { base64ToBytes, bytesToBase64 } from '../../common/bytes';
import type { FileContent, PhoneFile } from '../phone-plugins';

/**
 * What goes wrong with a call: it is refused, by the user too, or half of it is done before it fails,
 * or half of it is done and nobody says so. Half a renaming has only deleted what had the new name.
 */
type Fault = 'refused' | 'denied' | 'half' | 'silent half';

type Content = PhoneFile & FileContent & { recursive?: boolean };

/** The phone's files in memory, for `startPhone({ Filesystem: phone.plugin })`. */
export function createPhoneDisk() {
  const files = new Map<string, { bytes: Uint8Array; mtime: number }>();
  // The roots have to be here from the start: `addFolder` stops at a path without a slash, so even
  // a recursive write can't create one.
  const folders = new Set(['DATA', 'DOCUMENTS']);

  function fileAt(name: string) {
    const file = files.get(name);
    if (!file) throw failure('0008', 'does not exist');
    return file;
  }

  // `before` is what the new bytes are put after: nothing for a plain write, the present content
  // for an append.
  function write(method: string, options: Content, before = new Uint8Array()): void {
    const name = nameOf(options);
    const folder = name.slice(0, name.lastIndexOf('/'));
    const fault = disk.fault(method, name);
    // Both refusals come before the folders are touched, so a refused call leaves the disk as it
    // was.
    if (fault === 'refused') throw failure('0013', 'refused');
    if (fault === 'denied') throw failure('0007', 'user denied permission request');
    if (options.recursive) addFolder(folder);
    if (!folders.has(folder)) throw failure('0011', 'missing parent directory');
    const { data, encoding } = options;
    // Any `encoding` means that the data is text and is stored as UTF-8; without one the data is
    // base64.
    const added = encoding ? new TextEncoder().encode(data) : base64ToBytes(data);
    // A fault that gets this far is one of the two halves. `subarray` cuts the fraction off, so of
    // 5 bytes 2 are written. In an append the old content stays whole, and only the addition is
    // halved.
    const written = fault ? added.subarray(0, added.length / 2) : added;
    const bytes = new Uint8Array(before.length + written.length);
    bytes.set(before);
    bytes.set(written, before.length);
    files.set(name, { bytes, mtime: Date.now() });
    // The half is already stored when this throws. A 'silent half' passes by and looks like
    // success.
    if (fault === 'half') throw failure('0013', 'write failed: ENOSPC (No space left on device)');
  }

  function addFolder(folder: string): void {
    // Adds the folder and its parents: 'DATA/a/b' gives 'DATA/a/b' and 'DATA/a', then stops at
    // 'DATA'.
    for (let path = folder; path.includes('/'); path = path.slice(0, path.lastIndexOf('/'))) {
      folders.add(path);
    }
  }

  function obey(method: string, name: string): void {
    // Here every kind of fault is a plain refusal, halves included, and nothing has been done yet.
    if (disk.fault(method, name)) throw failure('0013', 'refused');
  }

  const plugin = {
    readFile(options: PhoneFile & { encoding?: string }) {
      obey('readFile', nameOf(options));
      const { bytes } = fileAt(nameOf(options));
      return { data: options.encoding ? new TextDecoder().decode(bytes) : bytesToBase64(bytes) };
    },
    writeFile: (options: Content) => write('writeFile', options),
    appendFile(options: Content) {
      // A file that doesn't exist gives undefined, so the empty default applies and appending
      // creates it.
      write('appendFile', options, files.get(nameOf(options))?.bytes.slice());
    },
    deleteFile(options: PhoneFile) {
      obey('deleteFile', nameOf(options));
      // Called only because it throws for a missing file, which `Map.delete` would pass over in
      // silence.
      fileAt(nameOf(options));
      files.delete(nameOf(options));
    },
    rename({ from, to, directory }: { from: string; to: string; directory: string }) {
      // The fault is asked for by the new name, not the old one.
      const fault = disk.fault('rename', `${directory}/${to}`);
      const file = fileAt(`${directory}/${from}`);
      // The source has been looked up by now, so a missing one costs the target nothing. After
      // this half the target is gone and the source is still there.
      if (fault === 'half') files.delete(`${directory}/${to}`);
      if (fault) throw failure('0013', 'refused');
      files.set(`${directory}/${to}`, file);
      files.delete(`${directory}/${from}`);
    },
    mkdir(options: PhoneFile) {
      if (folders.has(nameOf(options))) throw failure('0010', 'already exists');
      addFolder(nameOf(options));
    },
    readdir(options: PhoneFile) {
      const folder = nameOf(options);
      obey('readdir', folder);
      if (!folders.has(folder)) throw failure('0008', 'does not exist');
      // Cuts the last part off each name, so only direct children match: 'DATA/a/b.txt' is listed
      // for 'DATA/a' but not for 'DATA'.
      const inside = [...files.keys()].filter((name) => name.replace(/\/[^/]*$/, '') === folder);
      return { files: inside.map(factsOf) };
    },
    stat(options: PhoneFile) {
      obey('stat', nameOf(options));
      return factsOf(nameOf(options));
    },
  };

  function factsOf(name: string) {
    const { bytes, mtime } = fileAt(name);
    const path = name.slice(name.lastIndexOf('/') + 1);
    return { name: path, type: 'file', size: bytes.length, mtime, uri: `file:///${name}` };
  }

  const disk = {
    /** By path, which begins with the folder's name. */
    files,
    plugin,
    /** Plants faults. */
    fault: (_method: string, _name: string): Fault | undefined => undefined,
    text: (name: string) => new TextDecoder().decode(fileAt(name).bytes),
    // Doesn't ask for the folder and doesn't add it, so `readdir` still refuses a folder that only
    // `put` has used.
    put(name: string, text: string) {
      files.set(name, { bytes: new TextEncoder().encode(text), mtime: Date.now() });
    },
    /** The phone is switched off and on again after that time. */
    age(milliseconds: number) {
      // The files grow older while the clock stays, so what is written afterwards has the present
      // time.
      for (const file of files.values()) file.mtime -= milliseconds;
    },
  };
  return disk;
}

function nameOf({ directory, path }: PhoneFile): string {
  // Without a path the root itself is meant, as when 'DATA' is listed.
  return path ? `${directory}/${path}` : directory;
}

function failure(number: string, message: string): Error {
  return Object.assign(new Error(message), { code: `OS-PLUG-FILE-${number}` });
}
