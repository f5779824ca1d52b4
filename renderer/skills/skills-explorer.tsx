/*
 * Lists the skills of a workspace, or those that apply to one of its websites, in two tabs with a
 * search and, for those who may manage, a switch per skill. `useSkillInspector` brings a summary
 * from the cloud; its skills are grouped by owner, narrowed by the query and matched with the
 * bindings that tell what is enabled. A switch sends a request, announces the change and reads the
 * summary again, so the rows follow the cloud. A new website skill is not written here but begins
 * as a conversation.
 */
import { Plus } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import {
  type SkillInspection,
  skillRequests,
  type WorkspaceSnapshot,
} from '../../shared/cloud/index.ts';
import { launchConversation } from '../chat/index.tsx';
import { ask, useRemote } from '../cloud/index.ts';
import {
  Button,
  Failure,
  IconButton,
  Loading,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
} from '../kit/index.ts';
import { ownedCopy, t, useT } from '../language/index.ts';
import { openChat, tellSkillsChanged, useOperation } from '../window/index.ts';

/**
 * Taken from the lists in the summary, so that both types follow the shape of the cloud's answer.
 */
type Skill = SkillInspection['skills'][number];
type Binding = SkillInspection['bindings'][number];

/** The skills that apply here, read again whenever the workspace or its skills have changed. */
function useSkillInspector(orgId: string, siteId: string | null, snapshot: WorkspaceSnapshot) {
  const { value, error, reload } = useRemote(
    siteId ? skillRequests.ofWebsite : skillRequests.ofWorkspace,
    { org: orgId, site: siteId ?? '' },
  );
  // The snapshot for which the skills were last read. It starts with the first one, so mounting
  // asks for no reload on top of the request that `useRemote` makes. Later ones count as new by
  // identity, not by content.
  const known = useRef(snapshot);
  useEffect(() => {
    // The effect also runs when only `reload` is a new function, and then nothing has to be read.
    if (known.current === snapshot) return;
    known.current = snapshot;
    reload();
  }, [snapshot, reload]);
  // After a move to another workspace or website, the answer for the old one may still be held.
  // Comparing both ids hides it, so the tabs show loading and not the skills of the place just
  // left.
  const isOwn = value?.orgId === orgId && value.siteId === siteId;
  return {
    summary: isOwn ? value : undefined,
    error: error && 'Could not load skills. Try again.',
    reload,
  };
}

type SkillsExplorerProps = {
  orgId: string;
  siteId: string | null;
  /**
   * Only handed to the inspector, as the sign that the workspace has changed. Nothing in it is
   * read here.
   */
  data: WorkspaceSnapshot;
  query: string;
  onOpen: (skillId: string) => void;
  onLibrary: () => void;
};

/**
 * The keys are also the values of the tabs, and the texts go through `ownedCopy` before they are
 * shown.
 */
const GROUPS = { project: 'Project skills', workspace: 'Workspace skills' } as const;
type Group = keyof typeof GROUPS;

/** A website's own skills and those of the workspace, each to be switched on or off for the website. */
export function SkillsExplorer(props: SkillsExplorerProps) {
  const { orgId, siteId, data, onLibrary } = props;
  const text = useT();
  const { summary, error, reload } = useSkillInspector(orgId, siteId, data);
  // The id of the skill being saved, so that just its row says so, while `isBusy` disables the
  // switches of the other rows too.
  const [pending, setPending] = useState('');
  const { isBusy, failure, operate } = useOperation();
  // Lowered because `words` lowers the texts that it is compared with.
  const query = props.query.trim().toLowerCase();
  // Without a website there is nothing to switch, as a binding ties a skill to one.
  const canSwitch = Boolean(siteId && summary?.canManage);

  // Skills of another website fall into neither group. On website A, three skills that belong to
  // A, to B and to no website give one project skill and one workspace skill, and B's is left out.
  const groups: Record<Group, readonly Skill[]> = {
    project: summary?.skills.filter(({ site_id }) => siteId && site_id === siteId) ?? [],
    workspace: summary?.skills.filter(({ site_id }) => !site_id) ?? [],
  };
  // With no query the whole group passes. With one, the tab shows the found ones before the total,
  // such as 2/7.
  const shown = (group: Group) => groups[group].filter((skill) => words(skill).includes(query));

  // Asks for the opposite of the present state. An enabled binding at revision 4 sends `enabled:
  // false` with revision 4; a skill without a binding sends `enabled: true` with revision 0.
  const toggle = (skill: Skill, binding: Binding | undefined) =>
    operate(async () => {
      if (!siteId) return;
      setPending(skill.id);
      try {
        const body = { enabled: !binding?.enabled, revision: binding?.revision ?? 0 };
        await ask(skillRequests.enable, { org: orgId, site: siteId, skill: skill.id, body });
        tellSkillsChanged(orgId);
      } finally {
        // Runs after a failure as well, so that the row shows what the cloud holds. The mark for
        // saving is cleared only after the reload, or the row would show its old state again for a
        // moment.
        await reload();
        setPending('');
      }
    }, text('common.SkillsExplorerCouldNotSaveSkillSettings'));

  /** A website's own skill is written in a conversation about it. */
  const create = () =>
    operate(async () => {
      const about = { title: text('actions.newProjectSkill'), siteId };
      const request = text('actions.createProjectSkill');
      // The conversation is launched first and opened after that. If the launch fails nothing
      // opens, and the failure is shown below the tabs.
      openChat(orgId, await launchConversation(orgId, about, request));
    });

  // Picks the content of one tab in a fixed order: no website, failure, loading, nothing found,
  // list. The failure has to come before the missing summary, because both hold when the first
  // request fails and the tab would otherwise go on saying that it loads.
  function bodyOf(group: Group) {
    const label = ownedCopy(GROUPS[group]).toLowerCase();
    if (group === 'project' && !siteId)
      return <Note text={text('common.SkillsExplorerChooseAWebsiteToSeeIts')} />;
    if (error)
      return (
        <Failure
          className="mx-4"
          text={error}
          retry={reload}
          retryText={`${text('common.SkillsExplorerRetry')} ${label}`}
        />
      );
    if (!summary)
      return <Loading className="px-4">{text('common.SkillsExplorerLoadingSkills')}</Loading>;
    const skills = shown(group);
    if (!skills.length)
      return (
        <Note
          text={
            query
              ? text('common.SkillsExplorerNoMatchingTemplate87', { value1: label })
              : text(
                  group === 'project'
                    ? 'common.SkillsExplorerNoProjectSkillsYet'
                    : 'common.SkillsExplorerNoWorkspaceSkillsAvailable',
                )
          }
        />
      );
    return (
      <ul className="px-2">
        {skills.map((skill) => {
          // Both ids have to match, since a binding is the state of one skill on one website. A
          // skill without a match counts as not enabled.
          const binding = summary.bindings.find(
            ({ site_id, skill_id }) => site_id === siteId && skill_id === skill.id,
          );
          return (
            <SkillRow
              key={skill.id}
              skill={skill}
              status={siteId ? statusOf(skill, binding) : undefined}
              excerpt={excerptOf(skill.instructions, query)}
              onOpen={() => props.onOpen(skill.id)}
              {...(canSwitch && {
                toggle: {
                  isEnabled: binding?.enabled ?? false,
                  isSaving: pending === skill.id,
                  disabled: isBusy || !skill.contentValid,
                  act: () => toggle(skill, binding),
                },
              })}
            />
          );
        })}
      </ul>
    );
  }

  // The key makes the tabs start anew for another workspace or website. `defaultValue` counts only
  // on mounting, so without the key the tab opened before would stay.
  return (
    <Tabs
      key={`${orgId} ${siteId}`}
      defaultValue={siteId ? 'project' : 'workspace'}
      className="flex flex-col gap-2"
    >
      <TabsList
        variant="line"
        className="px-4"
        aria-label={text('common.SkillsExplorerSkillScope')}
      >
        {(['project', 'workspace'] as const).map((group) => (
          <TabsTrigger key={group} value={group}>
            {ownedCopy(GROUPS[group])}
            {summary && (
              <span className="text-faint">
                {query && `${shown(group).length}/`}
                {groups[group].length}
              </span>
            )}
          </TabsTrigger>
        ))}
      </TabsList>
      <TabsContent value="project">
        {canSwitch && (
          <IconButton
            className="mx-3"
            label={text('common.SkillsExplorerAddProjectSkill')}
            disabled={isBusy}
            onClick={create}
          >
            <Plus />
          </IconButton>
        )}
        {bodyOf('project')}
      </TabsContent>
      <TabsContent value="workspace">
        {bodyOf('workspace')}
        {summary?.canBrowseLibrary && (
          <Button variant="link" className="mx-4" onClick={onLibrary}>
            {text('common.SkillsExplorerOpenSkillsLibrary')}
          </Button>
        )}
      </TabsContent>
      <Failure className="mx-4" text={failure} />
      {siteId && summary?.manageReason && <Note text={ownedCopy(summary.manageReason)} />}
    </Tabs>
  );
}

/**
 * The status role lets screen readers announce the text when it changes.
 */
const Note = ({ text }: { text: string }) => (
  <p role="status" className="px-4 text-muted">
    {text}
  </p>
);

/**
 * The text that the search looks through. The spaces keep the end of one field and the start of
 * the next from forming a false match, and `join` turns a null or undefined field into nothing.
 */
const words = ({ name, instructions, category }: Skill) =>
  [name, instructions, category].join(' ').toLowerCase();

/**
 * The order matters: content that is not valid goes before any binding, and the last two cases can
 * rely on a binding that is enabled. For a skill at version 5, a binding at 5 reads as enabled,
 * and one at 3 names the 3 as well.
 */
function statusOf({ contentValid, version }: Skill, binding: Binding | undefined): string {
  if (!contentValid) return ownedCopy('Unavailable');
  if (!binding) return ownedCopy('Not enabled for this project');
  if (!binding.enabled) return ownedCopy('Disabled');
  if (binding.skill_version === version) return ownedCopy('Enabled');
  return t('common.SkillsExplorerEnabledVTemplate86', { value1: String(binding.skill_version) });
}

/** The instructions around the first place that holds the words. */
function excerptOf(instructions: string, query: string): string {
  // Looks in the instructions alone. A skill found by its name or category can therefore come
  // without an excerpt.
  const at = query ? instructions.toLowerCase().indexOf(query) : -1;
  if (at < 0) return '';
  // Takes up to 35 characters before the match and 75 after it. A query of 5 characters found at
  // 200 gives 165 to 280, and one found at 20 gives 0 to 100. Without `Math.max` a negative start
  // would count from the end of the text. Line breaks and runs of blanks become single spaces.
  return instructions.slice(Math.max(0, at - 35), at + query.length + 75).replace(/\s+/g, ' ');
}

type SkillRowProps = {
  skill: Skill;
  /** For the website; nothing without one. */
  status: string | undefined;
  excerpt: string;
  onOpen: () => void;
  /**
   * Missing when the person may not switch skills here, and the row then has no button.
   */
  toggle?: { isEnabled: boolean; isSaving: boolean; disabled: boolean; act: () => void };
};

/**
 * Draws one skill and passes both clicks up. Without a status, as in a workspace with no website
 * chosen, it says that the skill is available in the workspace.
 */
function SkillRow({ skill, status, excerpt, onOpen, toggle }: SkillRowProps) {
  const text = useT();
  // Names what a click would do and not the present state, so an enabled skill offers to disable
  // it. The same word goes into the label for screen readers, together with the skill's name.
  const action = text(
    toggle?.isEnabled ? 'common.SkillsExplorerDisable' : 'common.SkillsExplorerEnable',
  );
  return (
    <li className="flex items-center gap-2">
      <Button variant="ghost" className="skill-entry" title={skill.name} onClick={onOpen}>
        <span className="truncate text-strong">{skill.name}</span>
        <span className="text-muted text-small">
          {status ?? text('common.SkillsExplorerAvailableInWorkspace')} · v{skill.version}
        </span>
        {excerpt && <span className="text-muted text-small">{excerpt}</span>}
      </Button>
      {toggle && (
        <Button
          variant="outline"
          size="sm"
          disabled={toggle.disabled}
          aria-label={text('actions.toggleSkillForProject', { action, skill: skill.name })}
          onClick={toggle.act}
        >
          {toggle.isSaving ? text('common.SkillsExplorerSaving') : action}
        </Button>
      )}
    </li>
  );
}
