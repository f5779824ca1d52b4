import type { CopyLink } from './cloud/index.ts';

// What a website's server tells of itself, in the service's exports and in the clones that agents make.

/**
 * Run in a website's folder, it tells of each link what it is and where it leads. What lies elsewhere in the account is a
 * "folder" or a "file" that belongs to the website, and is looked through in its turn. "inside" is what a copy holds
 * already; "outside" is the rest, with every folder that contains the website or is the whole account.
 */
export const LINK_COMMANDS = `home=$(cd && pwd -P)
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

/** What those commands have printed; nothing where a name in it can't be read. */
export function linksIn(output: string): FoundLinks | undefined {
  const found: FoundLinks = { folders: [], files: [], leftOut: [] };
  for (const line of output.split('\n').filter(Boolean)) {
    const [, kind, path, place] =
      /^(folder|file|inside|outside)\t\.\/([^\t]+)\t(.*)$/.exec(line) ?? [];
    if (path === undefined || place === undefined) return;
    if (kind === 'folder') found.folders.push(path);
    else if (kind === 'file') found.files.push(path);
    else found.leftOut.push({ path, place, isInside: kind === 'inside' });
  }
  return found;
}

/**
 * The tables that WP-CLI has named, one a line. PHP may have written its own notices among them, so a name that holds more
 * than a word counts only within the frame that `--table` draws.
 */
export const tablesIn = (output: string): string[] =>
  output.split('\n').flatMap((line) => {
    const [, framed, word] = /^(?:\| (.*\S) *\||([\w$-]+))$/.exec(line) ?? [];
    return framed ?? word ?? [];
  });
