import { bundle, type RuntimeFile } from '../../content/index.ts';
import type {
  ActionSource,
  AgentField,
  SkillParameters,
  WebsiteAgent,
} from '../../shared/cloud/index.ts';
import { hashOf } from '../../shared/hash.ts';
import { packageHash } from '../../shared/pinned-procedures.ts';
import { notFound } from '../http/refusal.ts';

const yes = (key: string, label: string): AgentField => ({
  key,
  label,
  type: 'boolean',
  default: true,
});
const text = (key: string, label: string): AgentField => ({
  key,
  label,
  type: 'text',
  default: '',
});

export const AGENTS: readonly WebsiteAgent[] = [
  {
    id: 'agent-update-wordpress',
    name: 'WordPress updates',
    description: 'Check core, plugins and themes, create update Actions, and verify each change.',
    fields: [
      yes('core', 'WordPress core'),
      yes('plugins', 'Plugins'),
      yes('themes', 'Themes'),
      text('excludedPlugins', 'Excluded plugin slugs (comma separated)'),
    ],
    cadence: 'weekly',
    skills: ['brightfen-wordpress-maintenance'],
  },
  {
    id: 'agent-seo-basics',
    name: 'SEO basics',
    description:
      'Monitor indexability, metadata, sitemap, links and schema; propose evidenced fixes.',
    fields: [
      {
        key: 'maximumPages',
        label: 'Maximum pages per review',
        type: 'number',
        default: 25,
        min: 1,
        max: 500,
      },
      text('priorityUrls', 'Priority URLs (one per line)'),
    ],
    cadence: 'monthly',
    skills: ['brightfen-seo-basics-review', 'brightfen-seo-approved-change'],
  },
  {
    id: 'agent-blog-writer',
    name: 'Blog writer',
    description:
      'Research topics and keywords, prepare briefs, write and review articles, then publish through Actions.',
    fields: [
      { key: 'articles', label: 'Articles per run', type: 'number', default: 1, min: 1, max: 10 },
      text('topics', 'Topics and priorities'),
      text('audience', 'Audience'),
      text('language', 'Article language'),
      text('voice', 'Voice and editorial guidance'),
      {
        key: 'outcome',
        label: 'WordPress outcome',
        type: 'choice',
        default: 'draft',
        options: ['draft', 'publish'],
      },
      text('category', 'Category slug'),
    ],
    cadence: 'weekly',
    skills: [
      'pipeline',
      'library',
      'topic-research',
      'keyword-research',
      'brief',
      'blog-writer',
      'titles',
      'images',
      'review',
      'wp-publisher',
      'analytics',
    ].map((stage) => `brightfen-content-${stage}`),
  },
  {
    id: 'agent-security',
    name: 'Website security',
    description:
      'Check security controls and suspicious changes; create bounded remediation Actions and verify them.',
    fields: [
      yes('fileIntegrity', 'Check WordPress file integrity'),
      yes('administrators', 'Review administrator changes'),
      yes('backups', 'Verify backup and recovery evidence'),
    ],
    cadence: 'weekly',
    skills: ['brightfen-wordpress-security'],
  },
];

export function agentById(id: string): WebsiteAgent {
  const agent = AGENTS.find((candidate) => candidate.id === id);
  if (!agent) throw notFound('agent');
  return agent;
}

/** Those that the agent's page shows. Whoever saves it approves them, and could not read any other. */
export const shownParameters = (agentId: string, parameters: SkillParameters): SkillParameters =>
  Object.fromEntries(
    agentById(agentId).fields.flatMap(({ key, type, options }) => {
      const value = parameters[key];
      const isShown =
        type === 'choice'
          ? options?.includes(String(value))
          : typeof value === (type === 'text' ? 'string' : type);
      return value !== undefined && isShown ? [[key, value]] : [];
    }),
  );

/** What every phase of an agent's Actions is done by, beside its own skills. */
const PHASES = ['brightfen-task-prepare', 'brightfen-task-execute', 'brightfen-task-review'];

/** The agent with all that it brings along, as an Action keeps it whatever changes later. */
export function agentSource(
  { id, name, skills }: WebsiteAgent,
  instance: NonNullable<ActionSource['instance']>,
): ActionSource {
  const agent = bundledAgent(id);
  const { instructions, sha256 } = bundledAgent('agent-actions-executor');
  return {
    kind: 'agent',
    agent: {
      name,
      version: agent.version,
      instructions: agent.instructions,
      files: {},
      sha256: agent.sha256,
    },
    instance,
    relatedSkills: [
      ...skills.map((skill) => skillPackage(`brightfen-skills/${skill}/`)),
      ...PHASES.map((phase) => skillPackage(`system-skills/${phase}/`)),
    ],
    executor: { instructions, sha256 },
  };
}

function bundledAgent(id: string) {
  const agent = bundle.agents.find((candidate) => candidate.id === id);
  if (!agent) throw new Error(`The runtime content lacks ${id}.`);
  return agent;
}

function skillPackage(folder: string) {
  const files = Object.fromEntries(
    bundle.files
      .filter(({ path }: RuntimeFile) => path.startsWith(folder))
      .map(({ path, text }) => [path.slice(folder.length), text]),
  );
  const instructions = files['SKILL.md'];
  if (!instructions) throw new Error(`The runtime content lacks ${folder}.`);
  return {
    id: folder.split('/')[1] ?? '',
    instructions,
    files,
    sha256: hashOf(instructions),
    packageSha256: packageHash(files),
  };
}
