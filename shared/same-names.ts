/** Paths that many disks take for the same one have one folded form. */
export const folded = (path: string) => path.normalize('NFC').toLowerCase();

export const sameNames = (one: string, other: string) =>
  `The names “${one}” and “${other}” are the same on many computers. Rename one of them on the website’s server.`;
