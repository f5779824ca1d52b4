import { posix } from 'node:path';
import type { Bundle, ConnectorPackage } from '../../../content/index.ts';
import { hashOf } from '../../../shared/hash.ts';

type AuthoringKind = 'skill' | 'agent' | 'schedule';

export const authoringIds: Readonly<Record<AuthoringKind, string>> = {
  skill: 'brightfen-skill-creator',
  agent: 'brightfen-agent-creator',
  schedule: 'brightfen-scheduler',
};

const ANATOMY = 'system-skills/brightfen-skill-creator/standards/anatomy.md';
/** What an authoring package holds beyond the files of its own skill. */
const FURTHER_FILES: Readonly<Record<AuthoringKind, readonly string[]>> = {
  skill: [],
  schedule: [ANATOMY],
  agent: [
    ANATOMY,
    'agents/instance-template.json',
    'agents/agent-update-wordpress/agent.md',
    'agents/agent-seo-basics/agent.md',
    'system-agents/agent-actions-executor/agent.md',
  ],
};

const REFERENCE_FAILED = 'Brightfen procedure reference integrity check failed';

/**
 * Hands out the texts of a bundle, each only while it still has its digest. A missing text counts as a
 * changed one, and the error names neither: the caller's run fails as a whole.
 */
export function contentLookups(bundle: Bundle) {
  function systemProcedure(id: string): string {
    const skill = bundle.skills.find((item) => item.id === id);
    if (!skill || hashOf(skill.instructions) !== skill.sha256)
      throw new Error('Brightfen system skill integrity check failed');
    return `System skill ${skill.id}@${skill.version} (${skill.path}):\n${skill.instructions}`;
  }

  /** The text of an installed file, by its exact path below the core. */
  function systemReference(path: string): string {
    const file = bundle.files.find((item) => item.path === path);
    if (!file || hashOf(file.text) !== file.sha256) throw new Error(REFERENCE_FAILED);
    return file.text;
  }

  function systemAgent(id: string): string {
    const agent = bundle.agents.find((item) => item.id === id);
    if (!agent || hashOf(agent.instructions) !== agent.sha256)
      throw new Error('Brightfen agent integrity check failed');
    return `System agent ${agent.id}@${agent.version}:\n${agent.instructions}`;
  }

  /** A provider without a package is no failure: there is simply no procedure for it. */
  function connectorPackage(provider: string): ConnectorPackage | undefined {
    const connector = bundle.connectors.find((item) => item.provider === provider);
    if (connector && hashOf(connector.instructions) !== connector.sha256)
      throw new Error('Brightfen connector integrity check failed');
    return connector;
  }

  /** Throws when a relative link of the document leads to no installed file. */
  function checkLinks(path: string) {
    for (const [, target] of systemReference(path).matchAll(/\]\(([^)#]*)[^)]*\)/g))
      if (target && !/^[a-z][a-z0-9+.-]*:/i.test(target))
        systemReference(posix.join(posix.dirname(path), target));
  }

  /** The further files of an authoring skill, each under a line with its path, in path order. */
  function authoringReferences(kind: string): string[] {
    if (!isAuthoringKind(kind)) throw new Error('Unknown Brightfen authoring procedure');
    const folder = `system-skills/${authoringIds[kind]}/`;
    const main = `${folder}SKILL.md`;
    const own = bundle.files
      .map(({ path }) => path)
      .filter((path) => path.startsWith(folder) && path !== main);
    for (const path of [main, ...own]) checkLinks(path);
    return [...new Set([...own, ...FURTHER_FILES[kind]])]
      .sort((a, b) => (a < b ? -1 : 1))
      .map((path) => `Procedure file ${path}:\n${systemReference(path)}`);
  }

  /** An authoring skill with everything it refers to, as one text. */
  function systemAuthoringProcedure(kind: string): string {
    if (!isAuthoringKind(kind)) throw new Error('Unknown Brightfen authoring procedure');
    return [systemProcedure(authoringIds[kind]), ...authoringReferences(kind)].join('\n\n');
  }

  return {
    systemProcedure,
    systemReference,
    systemAgent,
    connectorPackage,
    authoringReferences,
    systemAuthoringProcedure,
  };
}

const isAuthoringKind = (kind: string): kind is AuthoringKind => Object.hasOwn(authoringIds, kind);
