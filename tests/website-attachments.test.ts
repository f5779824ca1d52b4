import { randomUUID } from 'node:crypto';
import { mkdtempSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { CloudCall } from '../main/cloud/call/index.ts';
import { prepareBrightfenCore } from '../main/context/runtime-content/index.ts';
import {
  createWorkingFolders,
  loadWebsiteDocuments,
} from '../main/context/working-folder/index.ts';
import { signedInAt } from '../main/test-session.ts';
import { createReplyAttachments } from '../main/website-access/attachments/index.ts';
import { chatRequests } from '../shared/cloud/index.ts';
import {
  accessesFor,
  hasSshServer,
  type ServedWebsites,
  ssh,
  startServedWebsites,
} from './support/website-server.ts';

if (!hasSshServer)
  console.warn('OpenSSH’s server is not installed: attaching websites was NOT tested.');

describe.skipIf(!hasSshServer)('a General conversation works on a website', () => {
  let websites: ServedWebsites;
  let general: string;
  /** The conversation's own folder. */
  const workplace = mkdtempSync(join(tmpdir(), 'general-'));
  const requests: string[] = [];
  let onRequest = (_request: string) => {};
  beforeAll(async () => {
    websites = await startServedWebsites();
    const chat = await websites.cloud.database
      .selectFrom('chats')
      .select('id')
      .where('site_id', 'is', null)
      .executeTakeFirstOrThrow();
    general = chat.id;
  });
  afterAll(() => websites?.close());

  const runs = () => websites.cloud.database.selectFrom('project_runs').select('id').execute();

  async function reply() {
    const { cloud, person, site } = websites;
    const owner = new AbortController();
    /** The message that is answered. */
    const incidentId = randomUUID();
    const message = {
      id: incidentId,
      role: 'user',
      content: 'Look at it',
      provider: null,
    } as const;
    await person.ask(chatRequests.saveMessage, {
      org: site.workspace_id,
      chat: general,
      body: { ...message, status: 'complete' },
    });
    const { session } = signedInAt(cloud.origin, person.cookie);
    const api: CloudCall = (path, method, ...rest) => {
      const request = `${method ?? 'GET'} ${path.replace(/^.*\//, '')}`;
      requests.push(request);
      const answer = session.api(path, method, ...rest);
      onRequest(request);
      return answer;
    };
    const activity: string[] = [];
    const attachments = createReplyAttachments(() => mkdtempSync(join(tmpdir(), 'workspace-')), {
      ...createWorkingFolders(prepareBrightfenCore, () => {}),
      waitingEdits: { begin: async () => async () => true },
      accesses: accessesFor(session),
    })({
      api,
      person: { ...session, lastingApi: api },
      sourceChatId: general,
      incidentId,
      workplace,
      signal: owner.signal,
      allowed: true,
      onCommand: (_id, state, command) => activity.push(`${command} ${state}`),
      async askPerson() {},
      revoked: (message) => activity.push(message),
    });
    const attach = () => attachments.attach(site.workspace_id, site.id);
    return { ...attachments, api, attach, activity, owner };
  }

  test('once attached, its commands and context are at hand, and edits come to the cloud', async () => {
    const { attach, activity, flush, close, api } = await reply();
    const [attachment, again] = await Promise.all([attach(), attach()]);
    expect(again).toBe(attachment);
    expect(requests.filter((request) => request === 'POST general-access')).toHaveLength(1);
    expect(attachment).toMatchObject({ sshHost: 'trellane-site', fileAccess: 'remote-ssh' });

    // An agent writes it with each command.
    expect(attachment.sshConfig.length).toBeLessThan(40);
    const config = join(workplace, attachment.sshConfig);
    const { output } = await ssh(config, ['wp option get blogname'], { workplace });
    expect(output.toString()).toBe('Harbor Bakery\n');
    expect(activity).toEqual(['wp option get blogname running', 'wp option get blogname complete']);

    const notes = join(attachment.cwd, '.trellane/context/trellane.md');
    await writeFile(notes, `${await readFile(notes, 'utf8')}\nOpens at seven.\n`);
    const flushed = flush(new AbortController().signal);
    close();
    await flushed;
    const documents = await loadWebsiteDocuments(api, websites.site.workspace_id, websites.site.id);
    expect(documents.find(({ path }) => path === 'trellane.md')?.content).toContain('at seven.');
    await expect.poll(runs).toEqual([]);
    await expect(attach()).rejects.toThrow('The website attachment session ended.');
  });

  test('attached again after a detachment, it gets a live access under the same request', async () => {
    const { attach, detach, close } = await reply();
    onRequest = (request) => {
      if (request === 'POST ssh') void detach();
    };
    await expect(attach()).rejects.toThrow('The website attachment session ended.');
    onRequest = () => {};

    await attach();
    void detach();
    const second = await attach();
    const config = join(workplace, second.sshConfig);
    expect(await ssh(config, ['exit 5'], { workplace })).toMatchObject({ code: 5 });
    expect(await runs()).toHaveLength(1);
    close();
    await expect.poll(runs).toEqual([]);
  });

  test('not without the right to change it', async () => {
    const { attach, close } = await reply();
    const { database } = websites.cloud;
    await database.updateTable('members').set({ role: 'reviewer', all_sites: true }).execute();
    await expect(attach()).rejects.toThrow(
      'The current website grant does not permit native server access. Check its saved setup or request access.',
    );
    await expect.poll(runs).toEqual([]);
    await database.updateTable('members').set({ role: 'owner', all_sites: false }).execute();
    close();
  });
});
