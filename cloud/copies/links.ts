import type { CopyLink } from '../../shared/cloud/index.ts';
import { ExportFault } from './fault.ts';
import type { Run } from './website-files.ts';

/**
 * Tells of each link what it is and where it leads. What lies elsewhere in the account is a "folder" or a "file" that
 * belongs to the website, and is looked through in its turn. "inside" is what a copy holds already; "outside" is the
 * rest, with every folder that contains the website or is the whole account. Agents are given the same commands.
 */
export const LINKS = `home=$(cd && pwd -P)
look() {
  at=$1
  shift
  find -H "$at" -type l | while IFS= read -r link; do
    place=$(readlink -f "$link") kind=outside
    case $place in "$home"/*) [ -d "$link" ] && kind=folder || [ ! -f "$link" ] || kind=file ;; esac
    for held; do
      case $held/ in "$place"/*) kind=outside ;; esac
    done
    for held; do
      case $place in "$held" | "$held"/*) kind=inside ;; esac
    done
    printf "%s\\t%s\\t%s\\n" "$kind" "$link" "$place"
    [ "$kind" != folder ] || look "$link" "$place" "$@"
  done
}
look . "$(pwd -P)"`;

interface FoundLinks {
  /** Folders and files elsewhere in the account, by the paths that lead to them. */
  folders: string[];
  files: string[];
  leftOut: CopyLink[];
}

export async function readLinks(run: Run): Promise<FoundLinks> {
  const { output, ended } = await run({ command: LINKS });
  const chunks: Buffer[] = [];
  for await (const chunk of output) chunks.push(chunk);
  if ((await ended).exitCode === null)
    throw new ExportFault('The connection to the website’s server was lost.');
  const found: FoundLinks = { folders: [], files: [], leftOut: [] };
  for (const line of Buffer.concat(chunks).toString('utf8').split('\n').filter(Boolean)) {
    const [, kind, path, place] = /^(\w+)\t\.\/([^\t]+)\t(.*)$/.exec(line) ?? [];
    if (!path || place === undefined)
      throw new ExportFault(`The website’s files could not all be read (${line}).`);
    if (kind === 'folder') found.folders.push(path);
    else if (kind === 'file') found.files.push(path);
    else found.leftOut.push({ path, place, isInside: kind === 'inside' });
  }
  return found;
}
