import { copyPath } from '../../shared/cloud/index.ts';
import { folded, sameNames } from '../../shared/same-names.ts';
import { ExportFault } from './fault.ts';

/** Stands where the bytes of a name are no text. */
const UNREADABLE = '\ufffd';
export const isText = (name: string) => !name.includes(UNREADABLE);

const DRIVE = /^[a-z]:/i;

/** Finds the names that some computers could not keep, or not keep apart. */
export class Names {
  readonly #known = new Map<string, string>();

  check(path: string) {
    if (!copyPath.safeParse(path).success || DRIVE.test(path))
      throw new ExportFault(
        `The name of “${path}” can’t be kept on every computer. Rename it on the website’s server.`,
      );
    const other = this.#known.get(folded(path)) ?? path;
    if (other !== path) throw new ExportFault(sameNames(other, path));
    this.#known.set(folded(path), path);
  }
}
