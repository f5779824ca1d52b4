/*
 * Lays out what is known of a website, or of the workspace when none is chosen, in tabs for
 * context, skills, files and connectors that share one search text. A counter is joined with the
 * ids and the study revision into a key, and a new key makes the documents be read again and the
 * connector list start anew. Repository changes, the refresh button, a retry and a newly created
 * document raise that counter. Documents that were read before stay visible while newer ones load
 * or when loading fails. The dialogs for a new document and for skill packages lie outside the
 * tabs and report back through callbacks.
 */
import { RefreshCw } from 'lucide-react';
import { lazy, Suspense, useEffect, useRef, useState } from 'react';
import type { CloudDocument, Website } from '../../shared/cloud/index.ts';
import { answerAfter, keepAnswer, keptAnswer, transientApiError } from '../cloud/index.ts';
import {
  Button,
  classes,
  Failure,
  IconButton,
  Input,
  Loading,
  Modal,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
} from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { thisComputer } from '../this-computer/index.ts';
import {
  useLoad,
  useNavigation,
  useOperation,
  useWindowStore,
  useWorkspace,
} from '../window/index.ts';
import {
  followRepository,
  isLocal,
  localDocuments,
  type RepositoryScope,
  refreshRepository,
  useRepositoryChange,
} from './access.ts';
import { DocumentEditor } from './document-editor.tsx';
import { OwnedRepositoryFile } from './repository-file.tsx';
import { OwnedRepositoryTree } from './repository-tree.tsx';
import { RepositoryExplorer } from './website-source/index.ts';

type WorkbenchInspectorProps = {
  site: Website | undefined;
  /** Opens a document, by its id or path, in a tab. */
  onOpenDocument: (document: { path: string; title: string }) => void;
  onOpenSkill: (skillId: string) => void;
};

/**
 * Its code is fetched when it is first rendered. React's lazy expects a default export, so the
 * named one is passed on under that name.
 */
const SkillsExplorer = lazy(async () => ({
  default: (await import('../skills/index.tsx')).SkillsExplorer,
}));

const WebsiteConnectorList = lazy(async () => ({
  default: (await import('../connectors/index.tsx')).WebsiteConnectorList,
}));

/** What agents know of a website, to be searched and read beside the conversations. */
export function WorkbenchInspector(props: WorkbenchInspectorProps) {
  const { site, onOpenDocument, onOpenSkill } = props;
  const t = useT();
  const { orgId, data } = useWorkspace();
  const { navigate } = useNavigation();
  const store = useWindowStore();
  // Scopes mark the workspace's own repositories by null, not by undefined.
  const siteId = site?.id ?? null;
  const [query, setQuery] = useState('');
  const [refresh, setRefresh] = useState(0);
  const { isBusy: isRefreshing, operate } = useOperation();
  const [isCreating, setCreating] = useState(false);
  const [showsPackages, setShowsPackages] = useState(false);
  // The button that opened the editor, so that the focus can return to it on closing.
  const createButton = useRef<HTMLElement>(null);
  // A change to one of the four parts gives a new key. Missing parts join as empty text: workspace
  // w without a website starts with "w:::0", and its first reload makes that "w:::1".
  const refreshKey = [orgId, siteId, site?.study_revision, refresh].join(':');
  const context: RepositoryScope = { orgId, siteId, kind: 'context' };
  // Counts up from the latest value, so that changes in quick succession are not lost and an older
  // copy of this function still works.
  const reload = () => setRefresh((count) => count + 1);
  useRepositoryChange(context, reload);
  const documents = useDocuments(orgId, siteId, refreshKey);

  // A website gets two requests, one for the workspace's skills and one for its own. Without a
  // website both entries are null, and the Set leaves one. Failures are dropped, as this is only a
  // head start.
  useEffect(() => {
    // Without the desktop bridge followRepository gives undefined instead of a promise, and the
    // call of catch on it would throw.
    if (!isLocal()) return;
    // Both begin to sync, so that they are there when somebody looks.
    for (const owner of new Set([null, siteId]))
      followRepository({ orgId, siteId: owner, kind: 'skills' }).catch(() => {});
  }, [orgId, siteId]);

  /** The documents are read from the repository's copy, which has to be there first. */
  async function readAgain() {
    // A failed refresh does not throw here, so the documents are read again in either case.
    await refreshRepository(context);
    reload();
  }
  // The counter rises only after the store has refreshed; if that fails, nothing is reloaded.
  const refreshAll = () => operate(() => store.refresh().then(reload));

  return (
    <div className="inspector">
      <header>
        <h3 className="flex-1 truncate text-strong" title={site?.name}>
          {site?.name ?? t('common.InspectorGeneralWorkspace')}
        </h3>
        <IconButton
          label={t('common.InspectorRefreshWebsiteContext')}
          disabled={isRefreshing}
          onClick={refreshAll}
        >
          <RefreshCw className={classes(isRefreshing && 'animate-spin')} />
        </IconButton>
      </header>
      <Tabs defaultValue="context">
        <TabsList variant="line" aria-label={t('common.InspectorProjectExplorer')}>
          <TabsTrigger value="context">{t('common.InspectorContext')}</TabsTrigger>
          <TabsTrigger value="skills">{t('common.InspectorSkills')}</TabsTrigger>
          <TabsTrigger value="files">{t('common.InspectorWebsiteFiles')}</TabsTrigger>
          <TabsTrigger value="connectors">{t('common.InspectorConnectors')}</TabsTrigger>
        </TabsList>
        <div className="inspector-search">
          <Input
            type="search"
            aria-label={t('common.InspectorSearchProject')}
            placeholder={t('common.InspectorSearch')}
            value={query}
            onChange={(event) => setQuery(event.target.value)}
          />
        </div>
        <TabsContent value="context">
          <Failure text={documents.error} retry={readAgain} className="mx-4 mb-2" />
          <OwnedRepositoryTree
            scope={context}
            query={query}
            refreshKey={refreshKey}
            {...(site && {
              documents: documents.value ?? [],
              // Passed only with a website, since a new document needs a site id to be saved
              // under.
              onCreate: (trigger) => {
                createButton.current = trigger;
                setCreating(true);
              },
            })}
            onOpen={(path, title) => onOpenDocument({ path, title })}
          />
          {site && !isLocal() && !documents.value && !documents.error && (
            <Loading className="px-4">{t('common.InspectorLoadingDocuments')}</Loading>
          )}
          {site && site.study_status !== 'ready' && thisComputer().runsAi && (
            <Button
              variant="link"
              className="mx-4"
              onClick={() => navigate('website-settings', 'study')}
            >
              {t('common.InspectorStudyWebsite')}
            </Button>
          )}
        </TabsContent>
        <TabsContent value="skills">
          <Button variant="link" className="mx-4" onClick={() => setShowsPackages(true)}>
            {t('common.InspectorBrowsePackageFilesAndHistory')}
          </Button>
          <Suspense>
            <SkillsExplorer
              orgId={orgId}
              siteId={siteId}
              data={data}
              query={query}
              onOpen={onOpenSkill}
              onLibrary={() => navigate('library')}
            />
          </Suspense>
        </TabsContent>
        <TabsContent value="files">
          {site ? (
            <RepositoryExplorer
              orgId={orgId}
              siteId={site.id}
              address={site.url}
              query={query}
              refreshKey={refresh}
              onRepositorySettings={() => navigate('website-settings', 'repositories')}
            />
          ) : (
            <p className="px-4 text-muted">{t('common.InspectorChooseAWebsiteToExploreIts2')}</p>
          )}
        </TabsContent>
        <TabsContent value="connectors">
          {site ? (
            <Suspense>
              <WebsiteConnectorList key={refreshKey} orgId={orgId} siteId={site.id} query={query} />
            </Suspense>
          ) : (
            <p className="px-4 text-muted">{t('common.InspectorChooseAWebsiteForConnectors')}</p>
          )}
        </TabsContent>
      </Tabs>
      <SkillPackages
        open={showsPackages}
        orgId={orgId}
        siteId={siteId}
        query={query}
        refreshKey={refreshKey}
        onClose={() => setShowsPackages(false)}
      />
      {isCreating && siteId && (
        <DocumentEditor
          open
          orgId={orgId}
          siteId={siteId}
          onClose={() => setCreating(false)}
          onReturnFocus={() => createButton.current}
          onSaved={({ id, title }) => {
            setCreating(false);
            reload();
            // The id goes in place of the path: the document view finds a document by either, and
            // the id still fits after a move.
            onOpenDocument({ path: id, title });
          }}
        />
      )}
    </div>
  );
}

/**
 * Both can be set at once: the documents read before, beside the error of a later read.
 */
type Documents = { value?: CloudDocument[]; error?: string };

/**
 * For failures that are not transient; a transient one shows its own message.
 */
const CANT_LOAD = 'Could not load documents. Refresh to retry.';

/**
 * Reads a website's documents whenever the key changes. A good answer is kept by website; a failed
 * read joins what answerAfter gives for that place with an error text. Without a website nothing
 * is read and the result is an empty object.
 */
function useDocuments(orgId: string, siteId: string | null, key: string) {
  // Leaves out the refresh key, so that an answer is still found under the same name after a
  // refresh.
  const place = `documents of ${orgId} ${siteId}`;
  const [state, setState] = useState<{ place: string } & Documents>();
  useLoad(async (isWanted) => {
    if (!siteId) return;
    const next: Documents = await localDocuments(orgId, siteId).then(
      (value) => ({ value }),
      // What was read before stays.
      (failure) => ({
        ...(answerAfter(place, failure) as Documents),
        error: transientApiError(failure) ? failure.message : CANT_LOAD,
      }),
    );
    // Kept even when this view no longer wants it, so that a return to the website can show it at
    // once. An answer with an error would replace a good one, so it is not kept.
    if (!next.error) keepAnswer(place, next);
    // The place is stored with the answer, so that the check below can tell whose documents these
    // are.
    if (isWanted()) setState({ place, ...next });
  }, key);
  // Those of another website must not show; after a refresh the former ones stay until the new ones are there.
  return state?.place === place ? state : ((keptAnswer(place) ?? {}) as Documents);
}

type SkillPackagesProps = {
  /** It opens again where it was closed. */
  open: boolean;
  orgId: string;
  siteId: string | null;
  query: string;
  refreshKey: string;
  onClose: () => void;
};

/**
 * Browses skill packages of the website or of the workspace. An empty path shows the tree, another
 * one the file at that path. The inspector keeps this mounted while it is closed, which is why the
 * choice and the path are still there when it opens again.
 */
function SkillPackages(props: SkillPackagesProps) {
  const { open, orgId, siteId, query, refreshKey, onClose } = props;
  const t = useT();
  // Only the first render sets this; a website chosen later does not switch it by itself.
  const [ofProject, setOfProject] = useState(siteId !== null);
  const [path, setPath] = useState('');
  // Without a website siteId is null, so both choices lead to the workspace's skills.
  const scope: RepositoryScope = { orgId, siteId: ofProject ? siteId : null, kind: 'skills' };
  const choose = (next: boolean) => {
    setOfProject(next);
    // A path belongs to one repository and may name nothing, or a different file, in the other.
    setPath('');
  };
  // Returning before the hooks above would change their number between renders, which React does
  // not allow.
  if (!open) return null;
  return (
    <Modal title={t('common.InspectorSkillPackageFiles')} onClose={onClose}>
      <div className="flex gap-2">
        {siteId && (
          <Button
            variant={ofProject ? 'secondary' : 'ghost'}
            size="sm"
            aria-pressed={ofProject}
            onClick={() => choose(true)}
          >
            {t('common.InspectorProject')}
          </Button>
        )}
        <Button
          variant={ofProject ? 'ghost' : 'secondary'}
          size="sm"
          aria-pressed={!ofProject}
          onClick={() => choose(false)}
        >
          {t('common.InspectorWorkspace')}
        </Button>
      </div>
      {path ? (
        <>
          <Button variant="link" size="sm" className="self-start" onClick={() => setPath('')}>
            {t('common.InspectorBackToPackages')}
          </Button>
          <OwnedRepositoryFile key={path} scope={scope} path={path} onOpen={setPath} />
        </>
      ) : (
        <OwnedRepositoryTree
          scope={scope}
          query={query}
          refreshKey={refreshKey}
          onOpen={(entry) => setPath(entry)}
        />
      )}
    </Modal>
  );
}
