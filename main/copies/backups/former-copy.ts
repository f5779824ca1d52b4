import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { CopyFile, CopyManifest } from '../../../shared/cloud/index.ts';
import type { SiteCopyReceipt } from '../jobs/index.ts';

export type FormerCopy = ReturnType<typeof formerCopy>;

const insideWebsite = (path: string) => path.slice('website/'.length);
const digestOf = (entries: readonly unknown[]) => {
  const hash = createHash('sha256');
  for (const entry of entries) hash.update(`${JSON.stringify(entry)}\n`);
  return hash.digest('hex');
};

/** What the last proven copy of a website can spare the next one. Nothing of it is taken without a look at it. */
export function formerCopy(receipt: SiteCopyReceipt | undefined) {
  const files = (receipt?.files ?? []).map(
    ({ path, bytes, sha256 }): CopyFile => ({ path: insideWebsite(path), bytes, sha256 }),
  );
  const folders = (receipt?.directories ?? []).map(insideWebsite);
  const known = new Map(files.map((file) => [file.path, file]));
  return {
    /** The whole list, where it is still the same. */
    files: ({ files: count, fileDigest }: CopyManifest) =>
      count === files.length && digestOf(files) === fileDigest ? files : undefined,
    folders: ({ directories, directoryDigest }: CopyManifest) =>
      directories === folders.length && digestOf(folders) === directoryDigest ? folders : undefined,
    /** Where the same content should lie. A former copy may have made room for the new one since. */
    placeOf({ path, bytes, sha256 }: CopyFile): string | undefined {
      const file = known.get(path);
      if (receipt && file?.bytes === bytes && file.sha256 === sha256)
        return existsSync(receipt.backupDirectory)
          ? join(receipt.backupDirectory, 'website', path)
          : undefined;
    },
  };
}
