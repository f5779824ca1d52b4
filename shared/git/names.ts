const ORDINARY = /^(?:[A-Za-z0-9_][A-Za-z0-9._ -]*|\.gitignore|\.gitattributes)$/;
const DEVICE = /^(?:con|prn|aux|nul|com[0-9]|lpt[0-9])(?:\..*)?$/i;

/** Whether a file of a context repository may have this name on every system that Trellane runs on. */
export const safeName = (name: string) =>
  ORDINARY.test(name) && !/[. ]$/.test(name) && !DEVICE.test(name);

/** Disks take no longer names, and whoever can't write one file of a repository can't have any of it. */
const LONGEST_NAME = 200;
const LONGEST_PATH = 500;

export const fitsDisks = (path: string) =>
  path.length <= LONGEST_PATH && path.split('/').every(({ length }) => length <= LONGEST_NAME);
