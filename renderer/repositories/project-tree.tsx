/*
 * Draws a flat list of slash-separated paths as nested folders and files. The query filters the
 * files first, then level('') draws the top and calls itself for each open folder, asking
 * childrenOf for one layer at a time. No tree is built or kept: the only state is the set of
 * folders that the user has opened.
 */
import { ChevronDown, ChevronRight, FileText, Folder, FolderOpen } from 'lucide-react';
import { useState } from 'react';
import { useT } from '../language/index.ts';

export type TreeFile = {
  path: string;
  id?: string;
  title?: string;
  content?: string;
  /** Where a search has found the term. */
  excerpt?: string;
};

type ProjectTreeProps<File extends TreeFile> = {
  files: readonly File[];
  query: string;
  onOpen: (file: File) => void;
  /** More may still be found. */
  pending?: boolean;
  emptyLabel?: string;
};

/** Files in their folders. A search shows those whose path, title or text holds the term. */
export function ProjectTree<File extends TreeFile>(props: ProjectTreeProps<File>) {
  const { files, query, onOpen, pending = false, emptyLabel } = props;
  const t = useT();
  // Holds full folder paths without a trailing slash, so docs/api and src/api open and close apart
  // from each other.
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());
  const term = query.trim().toLowerCase();
  // An empty term is part of any string, so without a search each file passes.
  const shown = files.filter(({ path, title = '', content = '' }) =>
    `${path} ${title} ${content}`.toLowerCase().includes(term),
  );
  if (!shown.length)
    return pending ? null : (
      <p className="px-4 py-2 text-muted">
        {emptyLabel ??
          t(term ? 'common.ProjectTreeNoMatchingFiles' : 'common.ProjectTreeNoFilesYet')}
      </p>
    );
  const toggle = (folder: string) =>
    setExpanded((open) => {
      const next = new Set(open);
      // delete answers true if the folder was there, so this closes an open folder and opens a
      // closed one. The copy is needed because React skips the render when it is handed the same
      // set.
      if (!next.delete(folder)) next.add(folder);
      return next;
    });

  function level(prefix: string) {
    const { folders, names } = childrenOf(shown, prefix);
    return (
      <ul className="project-tree">
        {folders.map((name) => {
          const path = `${prefix}${name}`;
          // A search holds the drawn folders open; a click still changes expanded, which shows
          // once the query is empty.
          const isOpen = term !== '' || expanded.has(path);
          return (
            <li key={path}>
              <button
                type="button"
                className="row-button"
                aria-expanded={isOpen}
                onClick={() => toggle(path)}
              >
                {isOpen ? <ChevronDown /> : <ChevronRight />}
                {isOpen ? <FolderOpen /> : <Folder />}
                <span className="truncate">{name}</span>
              </button>
              {isOpen && level(`${path}/`)}
            </li>
          );
        })}
        {names.map(([name, file]) => {
          const excerpt = file.excerpt ?? excerptOf(file.content, term);
          return (
            <li key={file.path}>
              <button
                type="button"
                className="row-button"
                title={file.path}
                onClick={() => onOpen(file)}
              >
                <FileText />
                <span className="flex min-w-0 flex-col text-start">
                  <span className="truncate">{name}</span>
                  {excerpt && <span className="truncate text-faint text-tiny">{excerpt}</span>}
                </span>
              </button>
            </li>
          );
        })}
      </ul>
    );
  }
  return level('');
}

function childrenOf<File extends TreeFile>(files: readonly File[], prefix: string) {
  const folders = new Set<string>();
  const names: [string, File][] = [];
  for (const file of files) {
    if (!file.path.startsWith(prefix)) continue;
    // With the prefix docs/, docs/api/a.md splits into api and a.md, so api becomes a folder;
    // docs/b.md leaves b.md alone and is a file of this level.
    const [name = '', ...rest] = file.path.slice(prefix.length).split('/');
    if (rest.length) folders.add(name);
    else names.push([name, file]);
  }
  const order = new Intl.Collator().compare;
  return {
    folders: [...folders].sort(order),
    names: names.sort(([one], [other]) => order(one, other)),
  };
}

function excerptOf(content: string | undefined, term: string) {
  // No term means no excerpt. A hit at 100 for a term of 4 letters takes the characters from 65 up
  // to 179; near the start the cut stays at 0, as a negative index would count from the end.
  const at = term && content ? content.toLowerCase().indexOf(term) : -1;
  return at < 0
    ? undefined
    : content?.slice(Math.max(0, at - 35), at + term.length + 75).replace(/\s+/g, ' ');
}
