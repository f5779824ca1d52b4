import { isObject, type JsonObject } from '../../../../shared/parsed.ts';

const FEATURES_OFF = [
  ...['shell_tool', 'unified_exec', 'code_mode', 'code_mode_host', 'code_mode_only', 'js_repl'],
  ...['js_repl_tools_only', 'apply_patch_freeform', 'view_image', 'hooks', 'codex_hooks'],
  ...['plugin_hooks', 'plugins', 'apps', 'connectors', 'browser_use', 'computer_use'],
  ...['image_generation', 'imagegenext', 'in_app_browser', 'in_app_local_automation', 'memories'],
  ...['memory_tool', 'skill_search', 'skill_mcp_dependency_install', 'tool_search', 'tool_suggest'],
  ...['multi_agent', 'multi_agent_v2', 'collab', 'goals', 'sleep_tool', 'request_permissions'],
  ...['request_permissions_tool', 'remote_control'],
];

/** What a restricted run works with: no abilities of its own, and nothing that the person has set up. */
const codexConfig: JsonObject = {
  model_provider: 'openai',
  approval_policy: 'never',
  sandbox_mode: 'read-only',
  project_doc_max_bytes: 0,
  project_doc_fallback_filenames: [],
  developer_instructions: '',
  include_apps_instructions: false,
  include_environment_context: false,
  include_collaboration_mode_instructions: false,
  web_search: 'disabled',
  notify: [],
  'skills.include_instructions': false,
  'skills.bundled.enabled': false,
  'features.skip_host_skill_discovery': true,
  'memories.generate_memories': false,
  'memories.use_memories': false,
  'tools.update_plan.enabled': false,
  'tools.experimental_request_user_input.enabled': false,
  ...Object.fromEntries(FEATURES_OFF.map((name) => [`features.${name}`, false])),
};

/** Codex reaches the app's tools through these. */
export const toolFeatures: JsonObject = {
  'features.code_mode': true,
  'features.code_mode_host': true,
  'features.tool_search': true,
};

export interface CodexAbilities {
  /** The run gets tools of the app. */
  project: boolean;
  /** All of Codex's own abilities, with the person's own configuration. */
  native: boolean;
}

export function codexArguments({ project, native }: CodexAbilities): string[] {
  const overrides = native ? {} : { ...codexConfig, ...(project && toolFeatures) };
  return [
    ...['app-server', '--stdio'],
    ...Object.entries(overrides).flatMap(([key, value]) => [
      '-c',
      `${key}=${JSON.stringify(value)}`,
    ]),
  ];
}

const named = (value: unknown): [string, unknown][] =>
  isObject(value) ? Object.entries(value) : [];

/**
 * Switches off what the person has added to Codex, as their merged configuration lists it. A tool server
 * keeps its kind with an empty endpoint, or Codex would refuse the override.
 */
export const personalCodexSetupOff = (config: JsonObject): JsonObject => ({
  mcp_servers: Object.fromEntries(
    named(config.mcp_servers).map(([name, server]) => [
      name,
      isObject(server) && 'url' in server
        ? { enabled: false, url: '' }
        : { enabled: false, command: '' },
    ]),
  ),
  plugins: Object.fromEntries(named(config.plugins).map(([name]) => [name, { enabled: false }])),
  project_doc_fallback_filenames: [],
  'skills.include_instructions': false,
  'features.skip_host_skill_discovery': true,
  'memories.generate_memories': false,
  'memories.use_memories': false,
});

const POLICY = 'shell_environment_policy';
/** What "core" lets shells inherit. */
const CORE = ['HOME', 'LOGNAME', 'PATH', 'SHELL', 'USER', 'USERNAME', 'TMPDIR', 'TEMP', 'TMP'];

/**
 * Has Codex's shells get these, whatever the person lets them inherit. Of all that is set, too, Codex drops what their
 * `include_only` leaves out. Nor does it write a shell's environment down, where every program of the account reads it.
 */
export function shellsKeep(environment: Record<string, string>, config: JsonObject): JsonObject {
  const { include_only: only } = Object(config[POLICY]);
  const names = Object.keys(environment);
  return {
    ...Object.fromEntries(names.map((name) => [`${POLICY}.set.${name}`, environment[name]])),
    ...(Array.isArray(only) && only.length && { [`${POLICY}.include_only`]: [...only, ...names] }),
    'features.shell_snapshot': false,
  };
}

/**
 * The same for a Codex that starts with arguments, which every account of the computer can read: they name what shells
 * inherit, and nothing of its content. What the person keeps from them stays away.
 */
export function inheritedByShells(names: readonly string[], config: JsonObject): JsonObject {
  const { inherit = 'all', include_only: only, set } = Object(config[POLICY]);
  const wanted: string[] = Array.isArray(only) ? only : [];
  const known = [...(inherit === 'core' ? CORE : []), ...Object.keys(Object(set))];
  const kept =
    inherit === 'all'
      ? wanted
      : known.filter((name) => !wanted.length || wanted.some((pattern) => fits(pattern, name)));
  return {
    ...((inherit !== 'all' || kept.length > 0) && {
      [`${POLICY}.inherit`]: 'all',
      [`${POLICY}.include_only`]: [...kept, ...names],
    }),
    'features.shell_snapshot': false,
  };
}

/** As Codex compares: "*" stands for any letters, "?" for one, and capitals don't matter. */
const fits = (pattern: string, name: string) =>
  new RegExp(
    `^${pattern
      .replace(/[\\^$.|+()[\]{}]/g, '\\$&')
      .replaceAll('*', '.*')
      .replaceAll('?', '.')}$`,
    'i',
  ).test(name);

export const isolatedCodexConfig = (config: JsonObject): JsonObject => ({
  ...codexConfig,
  ...personalCodexSetupOff(config),
});
