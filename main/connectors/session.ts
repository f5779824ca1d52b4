import { z } from 'zod';
import { FIGMA_TOOLS } from '../../shared/outside-origins.ts';
import { isObject, type JsonObject } from '../../shared/parsed.ts';
import type { CodexConnection } from '../ai/providers/index.ts';
import { figmaReads } from './figma.ts';

export type CodexRpc = Pick<CodexConnection, 'request' | 'close' | 'onNotification' | 'onFailure'>;

export interface SessionOptions {
  /** A Codex that is ready for requests. */
  open(): Promise<CodexRpc>;
  /** Switches off whatever the person has set up for Codex themselves. */
  isolation(config: JsonObject): JsonObject;
}

const started = z.object({ thread: z.object({ id: z.string() }) });
const signInStarted = z.object({ loginId: z.string().nullish(), authorizationUrl: z.string() });
const signInEnded = z.object({
  name: z.string(),
  threadId: z.string().nullable(),
  loginId: z.string().nullish(),
  success: z.boolean(),
});
const serverStatuses = z.object({
  data: z.array(
    z.object({
      name: z.string(),
      authStatus: z.string().nullish(),
      toolsError: z.unknown().optional(),
      tools: z.record(z.string(), z.looseObject({ name: z.string() })).default({}),
    }),
  ),
});

/** How long Codex waits for the person, in seconds. */
const SIGN_IN = 180;

/** A running Codex that has Figma's tools for one person in one workspace. */
export class ServiceSession {
  /** The person is at Figma's sign-in page. */
  connecting = false;
  /** Of no use any more: it has ended, or only a new one knows the access that it was given. */
  isOver = false;
  readonly #rpc: CodexRpc;
  readonly #alias: string;
  readonly #threadId: string;
  #loginId: string | undefined;
  #timer: NodeJS.Timeout | undefined;

  static async start({ open, isolation }: SessionOptions, alias: string): Promise<ServiceSession> {
    const rpc = await open();
    try {
      const answer = await rpc.request('config/read', { includeLayers: false });
      const own = isolation(isObject(answer) && isObject(answer.config) ? answer.config : {});
      const servers = isObject(own.mcp_servers) ? own.mcp_servers : {};
      const figma = { url: FIGMA_TOOLS, enabled_tools: figmaReads };
      const { thread } = started.parse(
        await rpc.request('thread/start', {
          ephemeral: true,
          sandbox: 'read-only',
          approvalPolicy: 'never',
          config: { ...own, mcp_servers: { ...servers, [alias]: figma } },
        }),
      );
      return new ServiceSession(rpc, alias, thread.id);
    } catch (error) {
      rpc.close();
      throw error;
    }
  }

  private constructor(rpc: CodexRpc, alias: string, threadId: string) {
    this.#rpc = rpc;
    this.#alias = alias;
    this.#threadId = threadId;
    rpc.onFailure = () => this.close();
    rpc.onNotification = (method, params) => {
      if (method === 'mcpServer/oauthLogin/completed') this.#endSignIn(params);
    };
  }

  /** Answers the address at which the person signs in. */
  async signIn(): Promise<string> {
    const { loginId, authorizationUrl } = signInStarted.parse(
      await this.#rpc.request(
        'mcpServer/oauth/login',
        { name: this.#alias, threadId: this.#threadId, timeoutSecs: SIGN_IN },
        30_000,
      ),
    );
    this.#loginId = loginId ?? undefined;
    return authorizationUrl;
  }

  /** Codex tells when it gives the sign-in up; this is for one that doesn't. */
  limitSignIn() {
    this.#timer = setTimeout(() => this.close(), (SIGN_IN + 5) * 1000).unref();
  }

  /** Whether the person has signed in, and the reading tools that Figma offers them. */
  async state() {
    const { data } = serverStatuses.parse(
      await this.#rpc.request(
        'mcpServerStatus/list',
        { threadId: this.#threadId, serverName: this.#alias },
        30_000,
      ),
    );
    const server = data.find(({ name }) => name === this.#alias);
    const isSignedIn = server?.authStatus === 'oAuth';
    const tools = Object.values(server?.tools ?? {}).filter(({ name }) =>
      figmaReads.includes(name),
    );
    return { isSignedIn, tools: isSignedIn && !server.toolsError ? tools : [] };
  }

  call = (tool: string, args: JsonObject) =>
    this.#rpc.request(
      'mcpServer/tool/call',
      { threadId: this.#threadId, server: this.#alias, tool, arguments: args },
      60_000,
    );

  /** Called again: does nothing. */
  close() {
    this.isOver = true;
    clearTimeout(this.#timer);
    this.#rpc.close();
  }

  #endSignIn(params: JsonObject) {
    const { data } = signInEnded.safeParse(params);
    if (data?.name !== this.#alias || data.threadId !== this.#threadId) return;
    if (this.#loginId && data.loginId !== this.#loginId) return;
    clearTimeout(this.#timer);
    this.connecting = false;
    this.isOver = true;
  }
}
