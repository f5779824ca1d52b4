/*
 * Lists the files of a repository that match the query by path or by text, and opens one in a
 * dialog. Paths are compared at once from the tree, while the search of the texts runs later
 * through source and adds its finds when they arrive. The result of that search is kept with the
 * key it was made for, so an answer to an earlier query is not shown.
 */
import { useState } from 'react';
import type { SourceFile, SourceSearch, SourceTree } from '../../../shared/bridge/index.ts';
import type { LabelKey } from '../../../shared/texts/index.ts';
import { Loading, LongText, Modal } from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import { useLoad } from '../../window/index.ts';
import { ProjectTree } from '../index.ts';
import type { ShownSource } from './use-source.ts';

/**
 * In milliseconds.
 */
const SEARCH_DELAY = 400;

type SourceFilesProps = { shown: ShownSource; tree: SourceTree; query: string };

/** The files of the repository whose names or texts hold what is looked for. One opens in a dialog. */
export function SourceFiles({ shown, tree, query }: SourceFilesProps) {
  const t = useT();
  const { source, opening } = shown;
  const [file, setFile] = useState<SourceFile>();
  const search = useSourceSearch(source, query, shown.key);
  const term = query.trim().toLowerCase();
  // One excerpt for each path: if a file has several matches, the last one is kept.
  const excerpts = new Map(search.answer?.matches?.map(({ path, excerpt }) => [path, excerpt]));
  const found = new Set([...(search.answer?.paths ?? []), ...excerpts.keys()]);
  // A blank query leaves an empty term, which every path contains, so the whole tree shows. Since
  // the filtering is done here, ProjectTree gets an empty query; otherwise it might drop files
  // found by their text alone.
  const files = tree.files
    .filter(({ path }) => path.toLowerCase().includes(term) || found.has(path))
    .map(({ path }) => ({ path, excerpt: excerpts.get(path) ?? '' }));
  return (
    <>
      {search.note && <p className="text-muted text-small">{t(search.note)}</p>}
      {search.isSearching && (
        <Loading className="text-small">
          {t('websites.RepositoryExplorerSearchingFileContents')}
        </Loading>
      )}
      <ProjectTree
        files={files}
        query=""
        pending={search.isSearching}
        emptyLabel={t(
          term
            ? 'websites.RepositoryExplorerNoMatchingFiles'
            : 'websites.RepositoryExplorerNoFilesYet',
        )}
        onOpen={({ path }) =>
          opening.operate(
            async () => setFile(await source.file(path, tree.revision)),
            'Could not open file.',
          )
        }
      />
      {file && (
        <Modal
          title={file.path}
          description={`${tree.repository} · ${file.revision.slice(0, 8)}`}
          onClose={() => setFile(undefined)}
        >
          <LongText className="file-text">{file.content}</LongText>
        </Modal>
      )}
    </>
  );
}

/** Searches the texts of the files, a moment after the last letter. */
function useSourceSearch(source: ShownSource['source'], query: string, sourceKey: string) {
  const [state, setState] = useState<{ key: string; answer?: SourceSearch }>();
  const key = `${sourceKey}:${query}`;
  const isWantedAtAll = query.trim() !== '';
  useLoad(async (isWanted) => {
    if (!isWantedAtAll) return;
    await new Promise((resolve) => setTimeout(resolve, SEARCH_DELAY));
    // A newer query may have come during the wait. Ending here spares the search for it.
    if (!isWanted()) return;
    const answer = await source.search(query).catch(() => undefined);
    // A failed search is stored too, without an answer. That ends the loading state and lets
    // noteOf say that the texts could not be searched.
    if (isWanted()) setState({ key, ...(answer && { answer }) });
  }, key);
  // Right after the query goes from "nav" to "navy", the state still holds the key of "nav". It is
  // ignored, so the search counts as running until its own answer is there.
  const now = isWantedAtAll && state?.key === key ? state : undefined;
  return {
    answer: now?.answer,
    isSearching: isWantedAtAll && !now,
    note: now && noteOf(now.answer, source.isLocal),
  };
}

function noteOf(answer: SourceSearch | undefined, isLocal: boolean): LabelKey | undefined {
  if (!answer) return 'websites.RepositoryExplorerContentSearchIsUnavailableShowingFilename';
  if (!answer.incomplete) return undefined;
  if (isLocal) return 'websites.RepositoryExplorerTheSearchStoppedEarlyShowingThe';
  // Incomplete with some finds means a limited result; incomplete with none gets another text, so
  // that it does not read as if nothing matched.
  return answer.paths?.length || answer.matches?.length
    ? 'websites.RepositoryExplorerContentMatchesAreLimitedToThe'
    : 'websites.RepositoryExplorerGitHubHasNotFinishedIndexingThis';
}
