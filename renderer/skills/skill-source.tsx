/*
 * Links a skill to a folder in a GitHub repository and shows how the two stand to each other. The
 * link is read from the cloud again at a fixed interval. One of three views is drawn: the form
 * while a list of repositories is held, else the state of the link, else an invitation to connect.
 * Connecting and syncing both send the revision last read, then reload the link and tell the
 * caller, since either may give the skill new content. The form keeps its fields in a draft,
 * dropped after a successful connection or a cancel.
 */
import { useId, useState } from 'react';
import {
  gitHubRequests,
  type SkillSourceLink,
  skillRequests,
  type WorkflowSkill,
} from '../../shared/cloud/index.ts';
import { ask, useRemote } from '../cloud/index.ts';
import { KeptHere, useAccountConnections } from '../github/index.tsx';
import {
  Button,
  Failure,
  Form,
  formatDateTime,
  Label,
  Section,
  SelectField,
  Switch,
  TextField,
} from '../kit/index.ts';
import { ownedCopy, useLocale, useT } from '../language/index.ts';
import { useDraft, useOperation } from '../window/index.ts';

type SkillSourceProps = { orgId: string; skill: WorkflowSkill; onChanged: () => void };

/**
 * In milliseconds, so half a minute. What a sync in the background has changed about the link thus
 * shows up without a click.
 */
const READ_EVERY = 30_000;

/** The GitHub folder in which a website's own skill can be edited, too. */
export function SkillSource({ orgId, skill, onChanged }: SkillSourceProps) {
  // Called for its effect alone: `ownedCopy` is no hook and cannot by itself make this component
  // render again in another language.
  useLocale();
  const place = { org: orgId, skill: skill.id };
  const { value, error, reload } = useRemote(skillRequests.source, place, { every: READ_EVERY });
  const { isBusy, failure, operate: run } = useOperation();
  // Doubles as the switch for the form: undefined hides it, and an array shows it, even an empty
  // one.
  const [repositories, setRepositories] = useState<Repository[]>();
  // Locked as well until the first answer has arrived, because `value` is undefined until then.
  const isLocked = isBusy || !value?.canManage;

  // Reads the link first and then tells the page around it. `onChanged` is not awaited, so the
  // operation ends without waiting for that page.
  async function refresh() {
    await reload();
    onChanged();
  }
  // Serves both the first connection and the move to another folder.
  const openForm = () =>
    run(async () => {
      // Opens the form at once, before the repositories are known. If the request fails, the form
      // stays open with no choices and the failure stands above it. The note about missing
      // repositories waits until the operation is over, so it does not flash up while they load.
      setRepositories([]);
      setRepositories((await ask(gitHubRequests.repositories, { org: orgId })).repositories);
    });
  // Makes a link or replaces the one there is. `onConnected` comes from the form and drops its
  // draft; it runs after the request has succeeded, so a failed try keeps what was typed.
  const connect = (connection: Connection, onConnected: () => void) =>
    run(async () => {
      // Names the state of the link that the request is based on, with 0 when there is none yet.
      const revision = value?.source?.revision ?? 0;
      await ask(skillRequests.connectSource, { ...place, body: { revision, ...connection } });
      onConnected();
      setRepositories(undefined);
      await refresh();
    });
  // One request serves three wishes: an empty wish syncs now, `autoSync` sets the switch, and
  // `keep` settles a conflict. The revision is that of the link on screen.
  const sync = ({ revision }: SkillSourceLink, wish: SyncWish = {}) =>
    run(async () => {
      const body = { revision, ...wish };
      await ask(skillRequests.syncSource, { ...place, body });
      await refresh();
    });

  return (
    <Section
      aria-label={ownedCopy('GitHub skill source')}
      title={ownedCopy('GitHub source')}
      className="skill-source"
    >
      <Failure text={failure} />
      <Failure text={error} retry={reload} />
      {repositories ? (
        <ConnectForm
          skillId={skill.id}
          repositories={repositories}
          folder={folderOf(skill.name)}
          isBusy={isBusy}
          onConnect={connect}
          onCancel={() => setRepositories(undefined)}
        />
      ) : value?.source ? (
        <Connected
          source={value.source}
          version={skill.version}
          disabled={isLocked}
          onSync={(wish) => value.source && sync(value.source, wish)}
          onMove={openForm}
        />
      ) : (
        <>
          <p>
            {ownedCopy(
              'Connect this project skill to a GitHub folder to edit it here or in VS Code.',
            )}
          </p>
          <Button variant="outline" className="self-start" disabled={isLocked} onClick={openForm}>
            {ownedCopy('Connect GitHub source')}
          </Button>
        </>
      )}
    </Section>
  );
}

/**
 * Suggests a folder from the skill's name. `SEO Check (v2)` becomes `seo-check-v2-`, since each
 * run of other characters turns into one hyphen, and then `.claude/skills/seo-check-v2`. The last
 * step has to remove no more than one hyphen at either end, because the runs have been joined
 * before.
 */
const folderOf = (name: string) =>
  `.claude/skills/${name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')}`;

/**
 * `keep` names the side whose content stays in a conflict.
 */
type SyncWish = { autoSync?: boolean; keep?: 'trellane' | 'github' };

type ConnectedProps = {
  source: SkillSourceLink;
  /** The skill's newest one. */
  version: number;
  disabled: boolean;
  onSync: (wish?: SyncWish) => void;
  /** For a folder that has moved or gone. */
  onMove: () => void;
};

/**
 * Offers what fits the state of the link: a conflict brings the choice between the two sides, an
 * error without a conflict brings the way to another folder. Syncing and the automatic switch are
 * there in either case. It stores no choice itself; the wishes go up through `onSync` and
 * `onMove`, and the switch shows the value in `source`.
 */
function Connected({ source, version, disabled, onSync, onMove }: ConnectedProps) {
  const { repository, branch, path, error, synced_version, checked_at, head, auto_sync } = source;
  const t = useT();
  const switchId = useId();
  // The start of the link's address. Without a connection it is undefined, and the repository's
  // name is shown as plain text.
  const gitHub = useAccountConnections().connection?.gitHub;
  // The path is split so that its slashes survive the encoding: branch `main` and path `skills/my
  // seo` give `tree/main/skills/my%20seo`.
  const address = ['tree', branch, ...path.split('/')].map(encodeURIComponent).join('/');
  // An error wins over the comparison of versions. Without one, a skill at version 5 that was last
  // synced at 4 counts as saved here and still waiting.
  const status = error
    ? 'Sync needs attention'
    : synced_version === version
      ? 'Synced'
      : 'Local version saved; waiting to sync';
  return (
    <>
      <p>
        {gitHub ? (
          <a href={`${gitHub}/${repository}/${address}`} target="_blank" rel="noreferrer">
            {repository}
          </a>
        ) : (
          repository
        )}{' '}
        · {branch}
      </p>
      <code>{path}</code>
      <p className="text-muted">
        {ownedCopy(status)}
        {checked_at && ` · ${ownedCopy('Checked')} ${formatDateTime(checked_at)}`}
      </p>
      <Failure text={error} />
      {source.in_conflict && (
        <div className="flex flex-wrap gap-2">
          <Button
            variant="outline"
            disabled={disabled}
            onClick={() => onSync({ keep: 'trellane' })}
          >
            {t('actions.skillKeepOurs')}
          </Button>
          <Button variant="outline" disabled={disabled} onClick={() => onSync({ keep: 'github' })}>
            {t('actions.skillKeepGitHubs')}
          </Button>
        </div>
      )}
      {error && !source.in_conflict && (
        <Button variant="outline" className="self-start" disabled={disabled} onClick={onMove}>
          {t('actions.skillOtherFolder')}
        </Button>
      )}
      {head && (
        <p className="text-muted">
          {ownedCopy('GitHub commit')} <code>{head.slice(0, 12)}</code>
        </p>
      )}
      <div className="flex flex-wrap items-center gap-4">
        <Button variant="outline" disabled={disabled} onClick={() => onSync()}>
          {ownedCopy('Sync now')}
        </Button>
        <div className="flex items-center gap-2">
          <Switch
            id={switchId}
            checked={auto_sync}
            disabled={disabled}
            onCheckedChange={(autoSync) => onSync({ autoSync })}
          />
          <Label htmlFor={switchId}>{ownedCopy('Sync automatically')}</Label>
        </div>
      </div>
      <p className="text-muted text-small">
        {ownedCopy(
          'Trellane checks sources in the background while the person who connected them is signed in. Saved edits publish to GitHub; GitHub edits become a new skill version. Conflicts keep both versions for you to merge. Scheduled runs use the last synced version.',
        )}
      </p>
    </>
  );
}

type Repository = { name: string; branch?: string | undefined };
/**
 * Serves as the fields of the form and, with a revision added, as the body of the request.
 */
type Connection = {
  repository: string;
  branch: string;
  path: string;
  /**
   * Decides which side gives the content: `publish` sends the skill's to an empty folder, `import`
   * turns the folder's into a new version.
   */
  mode: 'publish' | 'import';
};

type ConnectFormProps = {
  skillId: string;
  repositories: readonly Repository[];
  folder: string;
  isBusy: boolean;
  onConnect: (connection: Connection, onConnected: () => void) => void;
  onCancel: () => void;
};

const MODES = { publish: 'Publish to an empty folder', import: 'Import from GitHub' } as const;

/**
 * Keeps its draft under the skill's id, with a key apart from that of the skill's text. It starts
 * with the suggested folder, the branch `main` and publishing, but without a repository, and
 * cannot be sent until one is chosen.
 */
function ConnectForm(props: ConnectFormProps) {
  const { skillId, repositories, folder, isBusy, onConnect, onCancel } = props;
  const {
    fields: form,
    edit,
    ...draft
  } = useDraft<Connection>(`skill source:${skillId}`, () => ({
    repository: '',
    branch: 'main',
    path: folder,
    mode: 'publish',
  }));
  return (
    <Form isBusy={isBusy} onSubmit={() => onConnect(form, draft.discard)}>
      <KeptHere />
      <SelectField
        label={ownedCopy('Repository')}
        options={repositories.map(({ name }) => ({ value: name, label: name }))}
        value={form.repository}
        onValueChange={(repository) => {
          // Takes the branch that the repository names, or `main` when it names none. This
          // replaces a branch typed before, so another branch has to be typed after the repository
          // is chosen.
          const { branch = 'main' } = repositories.find(({ name }) => name === repository) ?? {};
          edit({ repository, branch });
        }}
      />
      {!repositories.length && !isBusy && (
        <p className="text-muted">
          {ownedCopy(
            'No repositories available. Connect GitHub and allow the skills repository in Settings, Connections.',
          )}
        </p>
      )}
      <TextField
        label={ownedCopy('Branch')}
        required
        maxLength={200}
        value={form.branch}
        onChange={(event) => edit({ branch: event.target.value })}
      />
      <TextField
        label={ownedCopy('Skill folder')}
        required
        maxLength={500}
        value={form.path}
        onChange={(event) => edit({ path: event.target.value })}
      />
      <fieldset aria-label={ownedCopy('Connect this skill')} className="flex flex-wrap gap-2">
        {(['publish', 'import'] as const).map((mode) => (
          <Button
            key={mode}
            variant={mode === form.mode ? 'secondary' : 'outline'}
            aria-pressed={mode === form.mode}
            onClick={() => edit({ mode })}
          >
            {ownedCopy(MODES[mode])}
          </Button>
        ))}
      </fieldset>
      <p className="text-muted text-small">
        {ownedCopy(
          'Use a folder containing SKILL.md and its supporting text files. Imported content becomes a new version; earlier versions stay available.',
        )}
      </p>
      <div className="flex gap-2">
        <Button type="submit" disabled={!form.repository}>
          {ownedCopy('Connect source')}
        </Button>
        <Button
          variant="ghost"
          onClick={() => {
            // Dropped on purpose before the form closes, so that the next one starts from the
            // suggested values.
            draft.discard();
            onCancel();
          }}
        >
          {ownedCopy('Cancel')}
        </Button>
      </div>
    </Form>
  );
}
