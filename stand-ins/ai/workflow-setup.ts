/*
 * Plays an agent that works on the deployment route of a website: it recommends one after a single
 * look at the server, or carries a setup through to its end. A setup starts from a guide fetched
 * through an app tool, prepares staging, repository and local website as the target mode asks, and
 * saves documents. Then it checks the criteria listed in the guide's table, records them and, if
 * none stands in the way, activates the route. The order matters, because the checks read what the
 * earlier steps left in shared variables, and changes carry the latest known revision.
 */
import { parsedJson } from '../../shared/parsed.ts';
import type { Turn } from './behaviour.ts';
import { prepareLocalWebsite } from './local-setup.ts';
import { onServer } from './on-server.ts';
import { readPrompt } from './prompt.ts';
import { makeStaging } from './staging.ts';

/** What the app tells the agent of a conversation that sets up a route, or recommends one. */
const SETUP = 'Use brightfen-website-ci-cd for the requested workflow setup.';
/**
 * The two sentences part right after the name of the skill (“for the” against “to recommend”), so
 * neither can be found inside the other.
 */
const RECOMMENDATION = 'Use brightfen-website-ci-cd to recommend one workflow';

export const setsUpWorkflow = ({ instructions }: Turn) => instructions.includes(SETUP);
export const recommendsWorkflow = ({ instructions }: Turn) => instructions.includes(RECOMMENDATION);

type Status = 'pass' | 'fail' | 'unknown' | 'not_applicable';
/**
 * The sentence beside the status is both told in the conversation and recorded with the
 * assessment.
 */
type Found = [Status, string];

interface Setup {
  revision: number;
  state: string;
  target: { mode: string; stagingSiteId: string | null };
  assessment?: { id: string };
}
interface Environment {
  siteId: string;
  environment: string;
  revision: number;
}
interface Guide {
  setup: Setup;
  website: { id: string; name: string; url: string };
  guide: string;
  documents: { path: string; content: string }[];
  contextSignature: string;
  environments: Environment[];
}
/**
 * The source has three cases: null means that no repository is bound, a null commit that the
 * repository is still empty, and an absent source that the check told nothing about it.
 */
interface Checks {
  source?: { repository: string; branch: string; commit: string | null } | null;
  production?: { reachable: boolean; problem?: string };
  prerequisite?: string;
  applicable?: false;
}
/**
 * The cast in ask promises the fields without testing them, so look at error, or at the field
 * itself, before using an answer.
 */
type Answer<Value> = Value & { error?: string };

/** Looks at the website and names a route; a real model reads the conversation as well. */
export async function recommendWorkflow(turn: Turn) {
  const home = await onServer(turn, 'wp option get home');
  turn.say(
    `I looked at ${home ?? 'what I could reach'} and changed nothing. I recommend “Direct to production”: it has a way back for every change and needs nothing else.\n`,
  );
}

/** Makes the checks of the guide, records what it saw, and puts the route into force when all is well. */
export async function setUpWorkflow(turn: Turn) {
  // A reply that cannot be parsed is kept whole as the error, so callers have one place to look
  // for a failure.
  const ask = async <Value>(operation: string, fields: object = {}) => {
    const { text } = await turn.callAppTool('trellane_workflow_setup', { operation, ...fields });
    return (parsedJson(text) ?? { error: text }) as Answer<Value>;
  };
  const guide = await ask<Guide>('guide');
  if (guide.error) return turn.say(guide.error);
  let { revision } = guide.setup;
  // Each change has to wait for the one before, as it sends the revision which that one returned.
  // An answer without a setup leaves the revision as it was.
  const changed = async (operation: string, fields: object) => {
    const answer = await ask<{ setup: Setup }>(operation, { revision, ...fields });
    if (answer.setup) revision = answer.setup.revision;
    return answer;
  };

  const { target } = guide.setup;
  const usesStaging = target.mode === 'staging' || target.mode === 'local-first';
  // Both are set by connectStaging. A config means that a staging workspace is open; the problem
  // belongs to the last attempt and is cleared when that one succeeds.
  let stagingProblem: string | undefined;
  let stagingConfig: string | undefined;
  async function connectStaging(stagingSiteId: string) {
    const chosen = await changed('staging', { stagingSiteId });
    // A refused choice is handed on as if it were the opened workspace: its error becomes the
    // staging problem, and no workspace is asked for.
    const opened = chosen.error
      ? chosen
      : await ask<{ workspace: { sshConfig: string } }>('staging-workspace', { revision });
    stagingProblem = opened.error;
    if (!('workspace' in opened)) return;
    stagingConfig = opened.workspace.sshConfig;
    // Has to run before the criteria are checked, since two of them search the protections file on
    // the staging website.
    await onServer(turn, protectionsOf(guide.guide), stagingConfig);
  }
  if (usesStaging) {
    // Tries the candidates in order and stops at the first that opens.
    for (const known of stagingSites(guide)) if (!stagingConfig) await connectStaging(known);
    // A new website is made only if nothing opened and the target names none. If a named one
    // fails, its error stands and no other takes its place.
    const made =
      !stagingConfig && !target.stagingSiteId && (await makeStaging(turn, guide.website));
    if (made && 'id' in made) await connectStaging(made.id);
    else if (made) stagingProblem = made.problem;
  }
  // The local website gets the code from there.
  let checks = await ask<Checks>('production-check', { revision });
  // A bound but empty repository is filled from the live theme. The check is then repeated,
  // because the first answer still says that there is no commit.
  if (checks.source && !checks.source.commit) {
    await importTheme(turn, guide.website.id);
    checks = await ask<Checks>('production-check', { revision });
  }
  // The mode “local-first” comes through here as well as through the staging part. For other modes
  // the empty object leaves localSite undefined, and the default problem applies.
  const local = target.mode.startsWith('local')
    ? await prepareLocalWebsite(turn, {
        ...guide,
        found: await ask('local'),
        ask: (operation, fields) => ask(operation, { revision, ...fields }),
      })
    : {};
  const { site: localSite, problem: localProblem = 'There is no local website.' } = local;
  const onLocal = (observation: string): Found =>
    localSite ? ['pass', observation] : ['fail', localProblem];
  // Whatever follows an earlier observation marker is cut off before the new one is added, so a
  // repeated setup replaces its observation instead of piling up another.
  const drafts = guide.documents.map(({ path, content }) => ({
    path,
    content: `${content.split('\n\n<!-- Observed -->')[0]}\n\n<!-- Observed -->\nChanges of ${guide.website.name} take the route “${target.mode}”${localSite ? `, first at ${localSite.url}` : ''}. Written by a stand-in, which read only what the setup asks for.`,
  }));
  const { contextSignature } = guide;
  const saved = await changed('documents', { contextSignature, documents: drafts });

  const live = (command: string) => onServer(turn, command);
  // Without a staging config this gives undefined and runs nothing. The guard matters because
  // onServer without a config is how the live website is reached.
  const onStaging = async (command: string) =>
    stagingConfig && onServer(turn, command, stagingConfig);
  // Functions rather than results, so that a check runs only if the guide lists its id.
  const known: Record<string, () => Promise<Found>> = {
    production: async () => {
      const home = await live('wp option get home');
      // The address must match exactly apart from surrounding blanks: a slash at the end of only
      // one of them makes it fail.
      const isHome = home?.trim() === guide.website.url;
      return [isHome ? 'pass' : 'fail', `WP-CLI names ${home ?? 'no address'}.`];
    },
    access: async () => held(await live('test -w wp-content && echo yes'), 'wp-content'),
    source: async () => {
      const { source, prerequisite } = checks;
      if (source?.commit) return ['pass', `${source.repository} at ${source.commit.slice(0, 7)}.`];
      return source === null
        ? ['not_applicable', 'No repository is bound: the website is changed on its server.']
        : ['fail', checks.error ?? prerequisite ?? 'The branch is empty.'];
    },
    recovery: async () => held(await live('test -w "$HOME" && echo yes'), 'room for copies'),
    documents: async () =>
      saved.error ? ['fail', saved.error] : ['pass', `${drafts.length} documents are saved.`],
    'local-separate': async () => onLocal(`It lies in ${localSite?.path}.`),
    'local-content': async () => {
      if (!localSite) return onLocal('');
      // Its name may be known to Local alone, and its home page may lead to that of a language.
      const shown = "-o /dev/null -w '%{http_code} %{url_effective}'";
      const command = `curl -sL --max-redirs 5 --connect-to ::127.0.0.1: ${shown} '${localSite.url}'`;
      const answer = (await turn.step({ kind: 'command', command }, false))?.trim() ?? '';
      return [answer.startsWith(`200 ${localSite.url}`) ? 'pass' : 'fail', `It answers ${answer}.`];
    },
    'local-source': async () => onLocal('The app takes the assessment only when it lies there.'),
    'local-closed': async () => onLocal('The app keeps it from sending mail.'),
    'staging-separate': async () =>
      stagingProblem
        ? ['fail', stagingProblem]
        : ['pass', 'The app found its folder and database to be its own.'],
    'staging-content': async () => {
      const home = await onStaging('wp option get home');
      return home?.startsWith('http')
        ? ['pass', `It answers as ${home.trim()}.`]
        : ['fail', 'It names no address.'];
    },
    'staging-mail': async () =>
      held(await onStaging(`grep -q pre_wp_mail ${PROTECTIONS} && echo yes`), 'the mail stop'),
    'staging-hidden': async () =>
      held(await onStaging(`grep -q blog_public ${PROTECTIONS} && echo yes`), 'the search stop'),
    'staging-outside': async () => {
      const answer = await onStaging('wp plugin list --field=name && echo yes');
      // The final “yes” comes only after a successful listing, which tells a failed one from a
      // list. From “forms”, “gallery” and “yes” on three lines, the first two remain and are told
      // as “forms, gallery”.
      const [, plugins] = /^([\s\S]*)\nyes$/.exec(answer?.trim() ?? '') ?? [];
      return plugins === undefined
        ? ['unknown', 'The plugins could not be read.']
        : ['pass', `None of these reaches out: ${plugins.replace(/\s+/g, ', ')}.`];
    },
  };
  const criteria = [];
  for (const id of criteriaOf(guide.guide)) {
    // An id without a check here becomes unknown, which keeps the route from being ready.
    const [status, observation] = (await known[id]?.()) ?? ['unknown', 'A stand-in can’t see it.'];
    criteria.push({ id, status, observedAt: new Date().toISOString(), observation });
  }
  for (const { id, status, observation } of criteria)
    turn.say(`- ${id}: ${status}. ${observation}\n`);

  const isReady = criteria.every(({ status }) => status === 'pass' || status === 'not_applicable');
  // Recorded even when something is missing: the outcome is then needs_user, and the activation
  // below is not reached.
  const recorded = await changed('record-assessment', {
    previousAssessmentId: guide.setup.assessment?.id ?? null,
    outcome: isReady ? 'ready' : 'needs_user',
    criteria,
    ...(localSite && { local: { provider: 'local', siteId: localSite.id } }),
  });
  if (recorded.error) return turn.say(recorded.error);
  if (!isReady) return turn.say('\nThis route is not ready. The checks above say what is missing.');
  // Taken from the answer to the recording, since guide.setup still holds the assessment from
  // before.
  const assessmentId = recorded.setup.assessment?.id;
  const activated = await changed('activate-assessment', { assessmentId });
  // An answer with neither setup nor error means that the activation is waiting. An error is told
  // in place of either sentence.
  const result = activated.setup
    ? 'This route is in force now.'
    : 'Others still work on this website. The app puts this route into force once they have ended.';
  turn.say(activated.error ?? `\n${result}`);
}

/** Puts the live theme into a repository that holds nothing yet. */
async function importTheme(turn: Turn, siteId: string) {
  const { workspaceId } = readPrompt(turn.prompt);
  const found = await onServer(turn, 'wp option get stylesheet');
  // Takes the first line made up of word characters and hyphens alone. That skips notices with
  // blanks in them, and keeps quotes and blanks out of the shell command below.
  const theme = /^[\w-]+$/m.exec(found ?? '')?.[0];
  if (!theme) return;
  const packed = `ssh -F .trellane/ssh-config trellane-site -- 'tar -czf - -C wp-content/themes ${theme}'`;
  // The folder is emptied first, so no files of an earlier theme are seeded. The archive holds the
  // theme's own folder, hence the theme's name in sourcePath.
  const command = `rm -rf theme-source && mkdir theme-source && ${packed} | tar -xzf - -C theme-source`;
  await turn.step({ kind: 'command', command }, false);
  const sourcePath = `theme-source/${theme}`;
  const asked = { workspaceId, siteId, operation: 'seed', sourcePath };
  const { text } = await turn.callAppTool('trellane_github', asked);
  const { error } = (parsedJson(text) ?? { error: text }) as Answer<object>;
  turn.say(error ? `${error}\n` : `The repository was empty: it holds the theme ${theme} now.\n`);
}

const PROTECTIONS = 'wp-content/mu-plugins/trellane-staging.php';

/** The chosen one, or those that the workspace marks as staging: the app refuses another website's. */
const stagingSites = ({ setup: { target }, environments }: Guide) =>
  target.stagingSiteId
    ? [target.stagingSiteId]
    : environments.flatMap(({ siteId, environment }) => (environment === 'staging' ? siteId : []));

/** The ids in the guide's table of what has to hold. */
const criteriaOf = (guide: string) =>
  [...guide.matchAll(/^\| `([a-z][a-z0-9_-]*)` \|/gm)].map(([, id = '']) => id);

/** The guide's own commands that protect the staging website. */
const protectionsOf = (guide: string) =>
  /^bash <<"END"\n[^`]*protect-staging[^`]*/m.exec(guide)?.[0] ?? 'false';

/**
 * The commands print “yes” only on success, so a failed test, an empty answer and a missing
 * connection all count as not seen.
 */
const held = (answer: string | undefined, what: string): Found =>
  answer?.trim() === 'yes'
    ? ['pass', `Seen on the server: ${what}.`]
    : ['fail', `Not seen: ${what}.`];
