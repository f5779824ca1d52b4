import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { CODEX_SIGN_IN_HOSTS } from '../../shared/ai-tools.ts';
import '../example-names.ts';
import { standInAccount } from './account.ts';
import { type Json, serveCodex } from './codex-lines.ts';
import { PERSONAL_POLICY } from './codex-shell.ts';
import type { createThread, ThreadSettings } from './codex-thread.ts';
import { createRemoteServers } from './remote-servers.ts';

const EFFORTS = ['low', 'medium', 'high'].map((reasoningEffort) => ({ reasoningEffort }));
const model = (id: string, displayName: string, more: Json = {}) => ({
  model: id,
  displayName,
  isDefault: false,
  supportedReasoningEfforts: EFFORTS,
  defaultReasoningEffort: 'medium',
  ...more,
});
const MODEL_PAGES = [
  [
    model('gpt-5.1-codex', 'GPT-5.1-Codex', { isDefault: true }),
    model('gpt-5-retired', 'GPT-5-Retired', { hidden: true }),
  ],
  [model('gpt-5.1-codex-mini', 'GPT-5.1-Codex-Mini')],
];

/** What a person may have set up for their Codex. */
const PERSONAL_CONFIG = {
  mcp_servers: { notes: { command: 'notes' }, designs: { url: 'https://designs.example/mcp' } },
  plugins: { helper: { enabled: true } },
  shell_environment_policy: PERSONAL_POLICY,
};

interface StartedThread extends ThreadSettings {
  model: string;
  config: {
    mcp_servers?: Record<string, { enabled?: boolean; url?: string; enabled_tools?: string[] }>;
    project_doc_max_bytes?: number;
  };
}

/** Codex's app-server: signs in, lists models, and holds conversations. */
export function runCodexServer() {
  const account = standInAccount('codex');
  const threads = new Map<unknown, ReturnType<typeof createThread>>();
  const settings = new Map<unknown, StartedThread>();
  let initialized = false;

  serveCodex((lines) => {
    const threadOf = ({ threadId }: Json) => {
      const thread = threads.get(threadId);
      if (!thread) throw new Error('There is no such thread.');
      return thread;
    };
    const remote = createRemoteServers(lines);
    const serverOf = (threadId: unknown, name: unknown) => {
      const { url, enabled_tools } = settings.get(threadId)?.config.mcp_servers?.[`${name}`] ?? {};
      if (!url) throw new Error(`No MCP server named '${name}' found.`);
      return { name: `${name}`, url, enabledTools: enabled_tools };
    };
    const methods: Record<string, (params: Json) => unknown> = {
      'account/read': () => ({
        account: account.signedIn() ? { type: 'chatgpt', email: account.email } : null,
      }),
      'account/login/start'() {
        // As long as a person needs who is signed in to the browser already.
        setTimeout(() => {
          account.signIn();
          lines.notify('account/login/completed', { success: true });
        }, 1_000);
        return { type: 'chatgpt', authUrl: `https://${CODEX_SIGN_IN_HOSTS.at(-1)}/` };
      },
      'account/logout': () => account.signOut(),
      'model/list': ({ cursor }) => page(MODEL_PAGES, cursor),
      'config/read': () => ({ config: PERSONAL_CONFIG }),
      'mcpServer/oauth/login': ({ threadId, name, timeoutSecs }) =>
        remote.signIn(serverOf(threadId, name), String(threadId), Number(timeoutSecs)),
      'mcpServer/tool/call': ({ threadId, server, tool, arguments: args }) =>
        remote.call(serverOf(threadId, server), String(tool), args as Json),
      async 'mcpServerStatus/list'({ threadId, cursor, serverName }) {
        if (serverName !== undefined)
          return page([[await remote.status(serverOf(threadId, serverName))]], cursor);
        const { mcp_servers: servers = {} } = settings.get(threadId)?.config ?? {};
        const pages = Object.keys(PERSONAL_CONFIG.mcp_servers).map((name) => {
          const off = servers[name]?.enabled === false;
          const tools = off ? {} : { search: {} };
          const runtimeStatus = off ? 'disabled' : 'ready';
          return [{ name, runtimeStatus, tools, resources: [], resourceTemplates: [] }];
        });
        return page(pages, cursor);
      },
      async 'thread/start'(params) {
        const started = params as unknown as StartedThread;
        // The app asks for account and models far more often than for an answer.
        const { createThread } = await import('./codex-thread.ts');
        const thread = createThread(lines, started);
        threads.set(thread.id, thread);
        settings.set(thread.id, started);
        return {
          thread: { id: thread.id },
          model: started.model,
          instructionSources: instructionSources(started),
        };
      },
      'turn/start'(params) {
        const thread = threadOf(params);
        // Nobody has asked for these.
        for (const method of ['configWarning', 'deprecationNotice', 'account/rateLimits/updated'])
          lines.notify(method, { summary: 'A word on the side.' });
        // Others may use the same Codex: what they write is not for this conversation.
        lines.notify('item/agentMessage/delta', {
          threadId: 'another',
          itemId: 'another',
          delta: 'This is not for you.',
        });
        const [{ text }] = params.input as [{ text: string }];
        return { turn: { id: thread.start(text), status: 'inProgress' } };
      },
      'turn/interrupt': (params) => threadOf(params).interrupt(),
    };

    return (method, params) => {
      if (method === 'initialize') return { userAgent: 'codex-stand-in' };
      if (method === 'initialized') {
        initialized = true;
        return undefined;
      }
      const answer = methods[method];
      if (!initialized || !answer) throw new Error(`${method} is not available.`);
      return answer(params);
    };
  });
}

/** One page of a list; its cursor is the number of the next. */
function page<Entry>(pages: Entry[][], cursor: unknown) {
  const place = Number(cursor ?? 0);
  return { data: pages[place] ?? [], nextCursor: place + 1 < pages.length ? `${place + 1}` : null };
}

/** The instruction files that say something, and may be read. */
function instructionSources({ cwd, config }: StartedThread): string[] {
  const files = [join(homedir(), '.codex/AGENTS.md')];
  if (config.project_doc_max_bytes !== 0) files.push(join(cwd, 'AGENTS.md'));
  return files.filter((file) => {
    try {
      return readFileSync(file, 'utf8').trim() !== '';
    } catch {
      return false;
    }
  });
}
