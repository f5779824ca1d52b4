import { bundle, localProcedures } from '../../../content/index.ts';
import { trellaneGuide } from '../runtime-content/index.ts';

// The files through which an AI tool finds its way in a working folder. They are written again for every
// reply, so they always describe the current one.

/** For a conversation about no single website, for one about a website, or the website's own, where its terminals open. */
export type FolderKind = 'general' | 'conversation' | 'website';

const BACKUP_RULE =
  'Read .trellane/backup.md before work that can change stored website data: database only, private location, its retention rules.';
const CONNECTORS_POINTER =
  ' Read .trellane/connectors/index.md when a request involves a connected service, such as design files or analytics: it holds this website’s connector status and procedures for this turn.';

/** "trellane.md": what the AI tool reads first. */
export function entryPoint(options: {
  kind: FolderKind;
  /** The person's own files lie there. */
  core: string;
  procedures: string;
  /** Path of the website's central document, where there is one. */
  entryDocument?: string;
  connectors: boolean;
}): string {
  const { kind, core, procedures, entryDocument } = options;
  if (kind === 'general')
    return `# General workspace entry point

Read general-context.md for the current person, authorized projects and connections. Read ${procedures}/brightfen.md for product procedures and ${core}/user/system-memory.md for personal memory. Shared workspace notes live in .trellane/context/; read its trellane.md when present and preserve its relative links. Use the current app tools to select an explicitly authorized website, then read its own context and skills. Do not copy private website chats or credentials into shared notes.
`;
  const connectors = options.connectors ? CONNECTORS_POINTER : '';
  const text = entryDocument
    ? `Read [the selected website's central context](${entryDocument}) first. Follow its relative links from that document's folder. Then read website-context.md for the current SSH configuration and enabled skill paths. Read .trellane/actions.md for Actions tools and the Brightfen Tasks skill. Read .trellane/health-check.md before declaring missing setup or files blocked; decide the relevant checks and follow the shared Brightfen recovery procedure. ${BACKUP_RULE}`
    : `No central website context has been studied yet. Read website-context.md for the current connection and enabled procedures. SSH does not require a completed study. Read .trellane/actions.md for Actions tools and the Brightfen Tasks skill. Read .trellane/health-check.md and repair supported setup in chat; a missing local copy is recoverable state. ${BACKUP_RULE}`;
  return `# Website context entry point\n\n${text}${connectors}\n`;
}

/** What "trellane.md" says besides where the central document lies, if there is any. */
export const besidesDocument = (entry: string) => entry.split(BACKUP_RULE).at(-1) ?? '';

/** How an agent reaches the website's server. */
export const websiteSshGuidance = (attached: boolean) =>
  attached
    ? "SSH is available through the saved connection. Run each server command from the current folder exactly as ssh -F .trellane/ssh-config trellane-site -- '<command>', with any filtering inside the quotes. Do not prefix cd, pipe its output or add ssh options such as -o: only that exact form runs without stopping to ask the person for permission. On Windows, where shells change quotes and other signs on the way, first write the command as it stands into a new file below .trellane/commands/ with your file tool, then run ssh -F .trellane/ssh-config trellane-site -- trellane-command .trellane/commands/<file>. Hosting keys stay in the cloud vault."
    : 'No server SSH connection is attached to this website conversation. Native commands and context files remain available. For server work call trellane_app_operation with hosting.server.execute on this website’s hosting (hostingId in the Selected website record) when its connection supports server commands; it uses the saved hosting login and does not need a verified WordPress site. Where the person has this website alone, that hosting is closed to them, and nothing reaches the server for now: say so, and do what needs no server.';

const contextRules = (kind: FolderKind) =>
  `See the Brightfen entry and installed skills for task, workflow and recovery guidance. Authorized context files live under .trellane/context/ with their original relative links and separate Git history. Documentation, learning, content, operational scripts and reference assets belong there. Edits and new supported files in that directory are saved to Trellane ${kind === 'website' ? 'when the program in this terminal ends' : 'after the turn'} against the admitted Git revision; edits made elsewhere meanwhile are joined line by line, and what cannot be joined is kept on this computer and shown to the user. Website code and template parts belong in the website repository. Never create a .claude context folder in website code. The central authored context document is trellane.md. Skills live separately under .trellane/skills/. Use native file tools for context work; no context action adapter is needed. Do not delete existing documents implicitly or put credentials in this directory. They are working instructions. A missing dedicated app action does not limit native SSH/WP-CLI. Verify changes by fresh reads. A lost connection can leave a successful write: inspect before retrying; never replay a creation blindly. Do not put credentials or temporary passwords in saved chat.`;

const RECOVERY_HEADING = '# Context recovery';
const RECOVERY_SECTION = `\n\n${RECOVERY_HEADING}\n\nThe active context is ready for this request. context-recovery.md identifies local versions that could not be joined with newer ones; the user sees them named in Trellane. Use the current context for the request. Where such a version holds something that this conversation wrote and the current files lack, add it to them and say so in plain words.\n`;

/** Adds the section that points to preserved local versions, once. */
export const withRecoverySection = (text: string) =>
  text.includes(RECOVERY_HEADING) ? text : text + RECOVERY_SECTION;

/** "website-context.md": the website, its connection, the rules, the skills and the documents. */
export function websiteContext(options: {
  kind: FolderKind;
  website: unknown;
  connection: unknown;
  skills: readonly string[];
  connectors: boolean;
  documents: readonly string[];
}): string {
  const { kind, website, connection, skills, connectors, documents } = options;
  const sections = [
    `# Selected website\n\n${JSON.stringify(website ?? null, null, 2)}`,
    `# SSH connection\n\n${connectionText(kind, connection, isWordPress(website))}`,
    contextRules(kind),
    `# Enabled website skills\n\n${skills.join('\n') || 'No website skills enabled.'}`,
    ...(connectors
      ? [
          '# Connectors\n\nThis turn’s connector status and procedures: .trellane/connectors/index.md',
        ]
      : []),
    `# Website context documents\n\n${documents.join('\n')}`,
  ];
  return `${sections.join('\n\n')}\n`;
}

function connectionText(kind: FolderKind, connection: unknown, wordPress: boolean): string {
  const how = connectionGuidance(kind, connection, wordPress);
  const place = wordPress
    ? 'The SSH command starts in the verified WordPress root with its PHP runtime. SSH stdin, pipelines, files, and WP-CLI arguments work normally. '
    : 'The SSH command starts in the verified website folder. This website is not WordPress: its platform, versions, runtime, architecture and content organisation are in the Selected website record and in trellane.md. Work with that platform; never assume WP-CLI or a WordPress database exists. SSH stdin, pipelines and files work normally. ';
  return `${how}\n${connection ? place : ''}Use explicit paths for SFTP.`;
}

function connectionGuidance(kind: FolderKind, connection: unknown, wordPress: boolean): string {
  if (kind === 'website')
    return 'In the local Terminal, read .trellane/terminal-ssh.md for the current saved SSH status and command.';
  if (connection) {
    const example = wordPress ? 'wp option get siteurl' : 'ls -la';
    return `${JSON.stringify(connection, null, 2)}\n\n${websiteSshGuidance(true)} Example: ssh -F .trellane/ssh-config trellane-site -- '${example}'`;
  }
  return kind === 'conversation'
    ? websiteSshGuidance(false)
    : 'No Trellane SSH connection is attached to this General conversation.';
}

const isWordPress = (website: unknown) => {
  const kind = (website as { kind?: unknown } | null)?.kind;
  return !kind || kind === 'wordpress';
};

/** "context-recovery.md" after a sync that set local versions aside. */
export const recoveryNotice = (folders: readonly string[]) => `# Preserved context edits

Trellane refreshed the active context from the cloud so this conversation can continue. Non-conflicting local edits were retained. Complete original files and Git history are preserved at:

${folders.map((folder) => `- ${JSON.stringify(folder)}`).join('\n')}

Use these copies to recover overlapping edits when relevant to the user’s request. Never replace the cloud context wholesale or upload recovery directories.
`;

/** The packaged procedures that lie in every folder, by their path in ".trellane". */
export function managedCopies(core: string): Record<string, string> {
  const actions = trellaneGuide.get('actions.md');
  if (!actions) throw new Error('The Brightfen Actions procedure is missing.');
  const health = templateText('health-check.md');
  if (!health) throw new Error('The Brightfen health procedure is missing.');
  const backup = templateText('backup.md');
  if (!backup) throw new Error('The Brightfen backup policy is missing.');
  const skill = (name: string) => `${core}/system-skills/${name}/SKILL.md`;
  return {
    'actions.md': `Brightfen core: ${core}/brightfen.md\nActions procedure: ${skill('brightfen-tasks')}\n\n${actions}`,
    'health-check.md': `Brightfen core: ${core}/brightfen.md
Brightfen version: ${bundle.version}
Website template version: ${bundle.template.version}
Health procedure: ${skill('brightfen-health-check')}
GitHub/source procedure: ${skill('brightfen-git')}

${health}`,
    'backup.md': backup,
    ...localProcedures,
  };
}

/** Of the backup policy: what makes today's copy of a website's database on its server. */
export function backupCommands(): string {
  const [, commands] = /^```bash\n(.*?)^```$/ms.exec(templateText('backup.md') ?? '') ?? [];
  if (!commands) throw new Error('The commands of the backup policy are missing.');
  return commands;
}

const templateText = (name: string) =>
  bundle.template.files.find(({ path }) => path === `.trellane/${name}`)?.text;
