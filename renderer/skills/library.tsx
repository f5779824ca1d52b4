import { BookOpen } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import {
  type AnswerOf,
  type CatalogSkill,
  skillRequests,
  type WorkflowSkill,
} from '../../shared/cloud/index.ts';
import { ask, useRemote } from '../cloud/index.ts';
import {
  Button,
  Empty,
  Failure,
  Input,
  Loading,
  PageTop,
  Section,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
} from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import {
  openChat,
  tellSkillsChanged,
  useNavigation,
  useOperation,
  usePageState,
  useWorkspace,
} from '../window/index.ts';
import { CatalogPreview } from './catalog-preview.tsx';
import { SkillEditor } from './skill-editor.tsx';
import { SkillPage } from './skill-page.tsx';

type Library = AnswerOf<typeof skillRequests.library>;
type Tab = 'explore' | 'active' | 'mine';

const matches = ({ name, description }: { name: string; description: string }, query: string) =>
  `${name} ${description}`.toLowerCase().includes(query.toLowerCase());

/** The workspace's skills, and the ready-made ones that it can add. */
export function SkillLibrary() {
  const t = useT();
  const { orgId } = useWorkspace();
  const { value, error, reload } = useRemote(skillRequests.library, { org: orgId, query: {} });
  const [tab, setTab] = useState<Tab>('active');
  const [query, setQuery] = useState('');
  const { route, navigate } = useNavigation();
  const [skillId, setSkillId] = usePageState(route.section ?? '');
  const [previewed, setPreviewed] = usePageState<CatalogSkill | undefined>(undefined);
  const [isCreating, setCreating] = useState(false);
  const { isBusy, failure, operate: run } = useOperation();
  const canManage = value?.canManage ?? false;

  async function refresh() {
    tellSkillsChanged(orgId);
    await reload();
  }

  const install = ({ key }: CatalogSkill) =>
    run(async () => {
      const { id } = await ask(skillRequests.install, { org: orgId, key });
      await ask(skillRequests.setActive, { org: orgId, skill: id, body: { active: true } });
      await refresh();
      setPreviewed(undefined);
      setSkillId(id);
    });

  const createInChat = () =>
    run(async () => openChat(orgId, await ask(skillRequests.draft, { org: orgId })));

  if (skillId)
    return (
      <SkillPage
        key={skillId}
        orgId={orgId}
        skillId={skillId}
        onBack={() => {
          setSkillId('');
          if (route.section) navigate('library');
          refresh();
        }}
      />
    );
  if (previewed)
    return (
      <CatalogPreview
        skill={previewed}
        disabled={isBusy || !canManage}
        failure={failure}
        onInstall={() => install(previewed)}
        onBack={() => setPreviewed(undefined)}
      />
    );
  const own = value?.skills.filter(
    ({ site_id, active, catalog_key }) => !site_id && (tab === 'active' ? active : !catalog_key),
  );
  const createButtons = (
    <>
      <Button disabled={!canManage} onClick={() => setCreating(true)}>
        {t('actions.SkillLibraryCreateOrUploadSkill')}
      </Button>
      <Button variant="outline" disabled={!canManage || isBusy} onClick={createInChat}>
        {t('actions.SkillLibraryCreateInChat')}
      </Button>
    </>
  );
  return (
    <div className="skill-screen">
      <PageTop title={t('actions.SkillLibrarySkills')}>
        {tab === 'mine' && own?.length !== 0 && createButtons}
      </PageTop>
      {value && !canManage && <p className="text-muted">{t('actions.onlyEditors')}</p>}
      <Tabs value={tab} onValueChange={(next) => setTab(next as Tab)}>
        <TabsList variant="line" aria-label={t('actions.SkillLibrarySkillsLibrary')}>
          <TabsTrigger value="explore">{t('actions.SkillLibraryExplore')}</TabsTrigger>
          <TabsTrigger value="active">{t('actions.SkillLibraryActiveSkills')}</TabsTrigger>
          <TabsTrigger value="mine">{t('actions.SkillLibraryMySkills')}</TabsTrigger>
        </TabsList>
        <Input
          type="search"
          aria-label={t('actions.SkillLibrarySearchSkills')}
          placeholder={t('actions.SkillLibrarySearchSkills')}
          value={query}
          onChange={(event) => setQuery(event.target.value)}
        />
        <Failure text={failure} />
        <Failure text={error} retry={reload} />
        {!value && !error && <Loading>{t('actions.SkillLibraryLoadingSkills')}</Loading>}
        <TabsContent value={tab} className="flex flex-col gap-6">
          {tab === 'explore' ? (
            <Explore
              library={value}
              query={query}
              disabled={isBusy || !canManage}
              onPreview={setPreviewed}
              onInstall={install}
            />
          ) : (
            <OwnSkills skills={own} isActive={tab === 'active'} query={query} onOpen={setSkillId}>
              {tab === 'mine' ? (
                createButtons
              ) : (
                <Button onClick={() => setTab('explore')}>
                  {t('actions.SkillLibraryExplore')}
                </Button>
              )}
            </OwnSkills>
          )}
        </TabsContent>
      </Tabs>
      {isCreating && (
        <SkillEditor
          orgId={orgId}
          onClose={() => setCreating(false)}
          onSaved={(id) => {
            setCreating(false);
            refresh();
            setSkillId(id);
          }}
        />
      )}
    </div>
  );
}

type ExploreProps = {
  library: Library | undefined;
  query: string;
  disabled: boolean;
  onPreview: (skill: CatalogSkill) => void;
  onInstall: (skill: CatalogSkill) => void;
};

function Explore({ library, query, disabled, onPreview, onInstall }: ExploreProps) {
  const t = useT();
  const groups = [
    ['Trellane', library?.catalog ?? []],
    [ownedCopy('Community'), library?.community ?? []],
  ] as const;
  const isActive = ({ key }: CatalogSkill) =>
    library?.skills.some(({ catalog_key, active }) => catalog_key === key && active) ?? false;
  if (!library) return null;
  return groups.map(([name, skills]) => {
    const shown = skills.filter((skill) => matches(skill, query));
    return (
      <Section key={name} title={t('actions.SkillLibrarySkills2', { name })}>
        <ul className="action-rows">
          {shown.map((skill) => (
            <li key={skill.key}>
              <div className="min-w-0">
                <Button variant="link" className="action-title" onClick={() => onPreview(skill)}>
                  {skill.name}
                </Button>
                <p>{skill.description}</p>
                <p className="text-muted text-small">
                  v{skill.version} · {skill.category}
                </p>
              </div>
              <Button
                variant="outline"
                size="sm"
                disabled={disabled || isActive(skill)}
                onClick={() => onInstall(skill)}
              >
                {t(
                  isActive(skill)
                    ? 'actions.SkillLibraryInActiveSkills'
                    : 'actions.SkillLibraryAddToActiveSkills',
                )}
              </Button>
            </li>
          ))}
        </ul>
        {query && skills.length > 0 && !shown.length && (
          <p className="text-muted">{t('actions.SkillLibraryNoMatchingSkillsTryAnotherSearch')}</p>
        )}
        {skills === library.community && !skills.length && (
          <p className="text-muted">
            {t('actions.SkillLibraryNoCommunitySkillsHaveBeenPublished')}
          </p>
        )}
      </Section>
    );
  });
}

type OwnSkillsProps = {
  /** Nothing while they are not known. */
  skills: readonly WorkflowSkill[] | undefined;
  isActive: boolean;
  query: string;
  onOpen: (id: string) => void;
  /** What changes it that there are none. */
  children: ReactNode;
};

function OwnSkills({ skills, isActive, query, onOpen, children }: OwnSkillsProps) {
  const t = useT();
  const shown = skills?.filter((skill) => matches(skill, query)) ?? [];
  return (
    <>
      <ul className="action-rows">
        {shown.map(({ id, name, description, version }) => (
          <li key={id}>
            <div className="min-w-0">
              <Button variant="link" className="action-title" onClick={() => onOpen(id)}>
                {name}
              </Button>
              <p>{description}</p>
              <p className="text-muted text-small">
                {t('actions.SkillLibraryVersion')} {version}
              </p>
            </div>
            <Button variant="outline" size="sm" onClick={() => onOpen(id)}>
              {t('actions.SkillLibraryOpenSkill')}
            </Button>
          </li>
        ))}
      </ul>
      {skills && skills.length > 0 && !shown.length && (
        <p className="text-muted">{t('actions.SkillLibraryNoMatchingSkillsTryAnotherSearch')}</p>
      )}
      {skills && !skills.length && (
        <Empty
          icon={BookOpen}
          text={t(
            isActive
              ? 'actions.SkillLibraryAddSkillsFromExploreOrMy'
              : 'actions.SkillLibraryCreateAReusableSkillOrUpload',
          )}
        >
          {children}
        </Empty>
      )}
    </>
  );
}
