import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  actionRequests,
  attemptRequests,
  type SiteSkillSettings,
  skillRequests,
  websiteRepositoryRequests,
  workspaceRepositoryRequests,
  workspaceRequests,
} from '../../shared/cloud/index.ts';
import { hashOf } from '../../shared/hash.ts';
import { desktop, type Person, startTestCloud, type TestCloud } from '../test-cloud.ts';
import { updateInstalledSkills } from './catalog.ts';
import { skillSource } from './source.ts';
import { createSkill } from './versions.ts';

const gitFolder = mkdtempSync(join(tmpdir(), 'git-'));
const gitHubFolder = mkdtempSync(join(tmpdir(), 'github-'));
const [laptop, model] = [randomUUID(), { provider: 'codex' as const, model: 'm' }];
let cloud: TestCloud;
let owner: Person;
let org: string;
let [shop, blog] = ['', ''];

beforeAll(async () => {
  cloud = await startTestCloud({ gitFolder, gitHubFolder });
  owner = await cloud.person('owner@example.org');
  ({ id: org } = await owner.ask(workspaceRequests.create, { body: { name: 'Studio' } }));
  const { database } = cloud;
  const { id: hosting_id } = await database
    .insertInto('hostings')
    .values({ workspace_id: org, name: 'Server', provider: 'manual' })
    .returning('id')
    .executeTakeFirstOrThrow();
  const sites = await database
    .insertInto('websites')
    .values(
      ['Shop', 'Blog'].map((name) => ({
        workspace_id: org,
        hosting_id,
        name,
        url: `https://${name}.example`,
      })),
    )
    .returning('id')
    .execute();
  [shop = '', blog = ''] = sites.map(({ id }) => id);
  await database.updateTable('users').set({ github_login: 'robin' }).execute();
  await database
    .insertInto('github_accounts')
    .values({ login: 'robin', user_id: owner.user.id, key_hash: '' })
    .execute();
  await cloud.github.create(owner.user.id, { owner: 'robin', name: 'skills' });
});
afterAll(() => cloud.close());

const texts = {
  name: 'Opening hours',
  description: 'Compares the hours on the website.',
  instructions: '# Hours\n',
  defaults: { days: 7 },
  files: { 'recipes/run.md': 'Look.\n' },
  changeNote: 'First',
  suggestedCadence: 'weekly' as const,
  siteId: null,
};
const settings = (revision: number, more: Partial<SiteSkillSettings> = {}): SiteSkillSettings => ({
  revision,
  enabled: true,
  version: 1,
  parameters: {},
  extraContext: '',
  autoAccept: false,
  schedule: { cadence: 'off', timezone: 'UTC' },
  ...more,
});

async function newSkill() {
  const { id: skill } = await owner.ask(skillRequests.create, { org, body: texts });
  await owner.ask(skillRequests.setActive, { org, skill, body: { active: true } });
  return skill;
}
const attach = (skill: string, site: string, body = settings(0)) =>
  owner.ask(skillRequests.configure, { org, site, skill, body });

/** What an agent on the website finds of a skill, checked as the desktop checks it. */
async function readable(site: string, skill: string) {
  const { bindings } = await owner.ask(skillRequests.ofWebsite, { org, site });
  const binding = bindings.find(({ skill_id }) => skill_id === skill);
  const file = async (name: string) => {
    const query = { path: `${skill}/${name}` };
    const place = { org, site, kind: 'skills', query };
    const { data } = await owner.ask(websiteRepositoryRequests.file, place);
    return Buffer.from(data, 'base64').toString();
  };
  const text = await file('SKILL.md');
  const manifest = JSON.parse(await file('skill.json'));
  const instance = JSON.parse(await file('instance.json'));
  expect(manifest).toMatchObject({ id: skill, sha256: hashOf(text) });
  expect(binding).toMatchObject({
    skill_version: manifest.version,
    revision: instance.revision,
    site_id: instance.siteId,
  });
  expect(instance.skillVersion).toBe(manifest.version);
  return { text, version: manifest.version, ...instance };
}

test('somebody to whom a website is shared reads the skills that it uses, and no others', async () => {
  const [used, other] = [await newSkill(), await newSkill()];
  await attach(used, shop);
  await attach(other, blog);
  const guest = await cloud.person('guest@example.org');
  const access = 'operate' as const;
  const grant = { workspace_id: org, user_id: guest.user.id, site_id: shop, access };
  await cloud.database.insertInto('resource_grants').values(grant).execute();
  const { skills } = await guest.ask(skillRequests.library, { org, query: {} });
  expect(skills.map(({ id }) => id)).toEqual([used]);
  // Agents write into it what concerns another client's website.
  await attach(used, blog);
  const place = { org, site: blog, kind: 'skills' };
  const { head } = await owner.ask(websiteRepositoryRequests.snapshot, { ...place, query: {} });
  const data = Buffer.from('# The blog’s password\n').toString('base64');
  const files = [{ path: `${used}/SKILL.md`, executable: false, data }];
  const edit = { expectedHead: head, operationId: randomUUID(), message: 'Note it', files };
  await owner.ask(websiteRepositoryRequests.save, { ...place, body: edit });
  const page = await guest.ask(skillRequests.page, { org, skill: used });
  const all = [page, await guest.ask(skillRequests.ofWebsite, { org, site: shop })];
  expect(JSON.stringify(all)).not.toContain('password');
  expect(page).toMatchObject({ canManage: false, sites: [{ id: shop, runs_live: true }] });
  expect((await guest.send(skillRequests.page, { org, skill: other })).status).toBe(404);
});

test('an agent reads a skill as the website uses it, after every change', async () => {
  const skill = await newSkill();
  await attach(
    skill,
    shop,
    settings(0, { parameters: { days: 3 }, extraContext: 'Closed on 1 May.' }),
  );
  await attach(skill, blog);
  expect(await readable(shop, skill)).toMatchObject({
    text: '# Hours\n',
    parameters: { days: 3 },
    extraContext: 'Closed on 1 May.',
  });

  const body = { ...texts, instructions: '# Newer\n', files: {}, expectedVersion: 1 };
  await owner.ask(skillRequests.publish, { org, skill, body });
  // The answer was lost: the same once more makes no third version.
  await owner.ask(skillRequests.publish, { org, skill, body });
  expect((await owner.ask(skillRequests.page, { org, skill })).skill.version).toBe(2);
  expect((await readable(shop, skill)).text).toBe('# Hours\n');
  await attach(skill, shop, settings(1, { version: 2 }));
  expect((await readable(shop, skill)).text).toBe('# Newer\n');
  const { files } = await owner.ask(websiteRepositoryRequests.snapshot, {
    org,
    site: shop,
    kind: 'skills',
    query: {},
  });
  expect(files.map(({ path }) => path)).not.toContain(`${skill}/recipes/run.md`);
  await owner.ask(skillRequests.enable, {
    org,
    site: blog,
    skill,
    body: { enabled: false, revision: 1 },
  });
  expect(await readable(blog, skill)).toMatchObject({ version: 1, revision: 2 });
});

test('both ways to change a website’s settings count one revision, and a lost answer changes nothing', async () => {
  const skill = await newSkill();
  const first = settings(0, { extraContext: 'a' });
  expect(await attach(skill, shop, first)).toEqual({ revision: 1 });
  expect(await attach(skill, shop, first)).toEqual({ revision: 1 });
  const stale = { enabled: false, revision: 0 };
  expect(
    await owner.send(skillRequests.enable, { org, site: shop, skill, body: stale }),
  ).toMatchObject({ status: 409, code: 'revision_conflict' });
  const changed = settings(0, { extraContext: 'b' });
  expect(
    await owner.send(skillRequests.configure, { org, site: shop, skill, body: changed }),
  ).toMatchObject({ status: 409, code: 'revision_conflict' });
});

test('changes of several skills at once all reach the website', async () => {
  const skills = await Promise.all([newSkill(), newSkill(), newSkill()]);
  await Promise.all(skills.map((skill) => attach(skill, blog)));
  for (const skill of skills) expect(await readable(blog, skill)).toMatchObject({ version: 1 });
});

test('an edit in a website’s skills makes the next version, which only this website uses', async () => {
  const skill = await newSkill();
  await attach(skill, shop);
  await attach(skill, blog);
  const place = { org, site: shop, kind: 'skills' };
  const { head } = await owner.ask(websiteRepositoryRequests.snapshot, { ...place, query: {} });
  const save = (path: string, data: string | Buffer, expectedHead = head) =>
    owner.send(websiteRepositoryRequests.save, {
      ...place,
      body: {
        expectedHead,
        operationId: randomUUID(),
        message: 'Name the holidays',
        files: [
          {
            path: `${skill}/${path}`,
            executable: false,
            data: Buffer.from(data).toString('base64'),
          },
        ],
      },
    });
  expect(await save('instance.json', '{}')).toMatchObject({ status: 400 });
  expect(await save('a.md', Buffer.from([0xff, 0]))).toMatchObject({ status: 400 });
  expect(await save('SKILL.md', '# Edited\n')).toMatchObject({ status: 200 });
  expect(await readable(shop, skill)).toMatchObject({ text: '# Edited\n', version: 2 });
  expect(await readable(blog, skill)).toMatchObject({ text: '# Hours\n', version: 1 });
  const { data } = await owner.ask(workspaceRepositoryRequests.file, {
    org,
    kind: 'skills',
    query: { path: `${skill}/SKILL.md` },
  });
  expect(Buffer.from(data, 'base64').toString()).toBe('# Edited\n');
});

test.each<[string, object, RegExp]>([
  ['a path outside', { files: { '../away.md': 'x' } }, /path "..\/away.md"/],
  ['a name for two things', { files: { 'a.md': 'x', 'A.md': 'y' } }, /two different things/],
  ['a file of the service', { files: { 'skill.json': '{}' } }, /writes the file skill.json itself/],
  ['no files', { files: ['x'] }, /JSON object of paths and texts/],
  ['no parameters', { defaults: { deep: {} } }, /JSON object of names/],
  ['too much', { files: { 'a.md': 'x'.repeat(500_000) } }, /500 KB/],
  [
    'too many files',
    { files: Object.fromEntries([...Array(50).keys()].map((at) => [`${at}.md`, ''])) },
    /at most 50 files/,
  ],
])('a skill with %s is refused, and nothing is kept of it', async (_, broken, sentence) => {
  const count = async () =>
    (await owner.ask(skillRequests.library, { org, query: {} })).skills.length;
  const before = await count();
  const answer = await owner.send(skillRequests.create, { org, body: { ...texts, ...broken } });
  expect(answer).toMatchObject({ status: 400, error: expect.stringMatching(sentence) });
  expect(await count()).toBe(before);
});

test('a skill whose answer got lost is made once, with what was typed since', async () => {
  const body = { ...texts, name: 'Lost answer', requestId: randomUUID() };
  const press = (changes = {}) =>
    owner.ask(skillRequests.create, { org, body: { ...body, ...changes } });
  const [first, ...again] = await Promise.all([press(), press()]);
  expect([...again, await press({ instructions: '# Longer\n' })]).toEqual([first, first]);
  const { skills } = await owner.ask(skillRequests.library, { org, query: {} });
  expect(skills.filter(({ name }) => name === body.name)).toMatchObject([
    { ...first, version: 2, instructions: '# Longer\n' },
  ]);
});

test('a ready-made skill is installed once, and moves on with the service on every website', async () => {
  const install = { org, key: 'seo-basics-review-v1' };
  const { id: skill } = await owner.ask(skillRequests.install, install);
  expect(await owner.ask(skillRequests.install, install)).toEqual({ id: skill });
  expect(
    await owner.send(skillRequests.configure, { org, site: shop, skill, body: settings(0) }),
  ).toMatchObject({ status: 409 });
  await owner.ask(skillRequests.setActive, { org, skill, body: { active: true } });
  await attach(skill, shop, settings(0, { extraContext: 'Keep me.' }));

  const { database } = cloud;
  const older = { instructions: '# Older\n' };
  await database.updateTable('skill_versions').set(older).where('skill_id', '=', skill).execute();
  const unknown = { package_hash: null };
  await database.updateTable('skills').set(unknown).where('id', '=', skill).execute();
  await updateInstalledSkills({ database, gitFolder });
  await updateInstalledSkills({ database, gitFolder });
  expect(await readable(shop, skill)).toMatchObject({
    version: 2,
    text: expect.stringContaining('SEO'),
    extraContext: 'Keep me.',
  });
});

test('one run looks at the website, and what it proposes keeps the skill’s settings of then', async () => {
  const skill = await newSkill();
  await attach(skill, shop, settings(0, { parameters: { days: 2 } }));
  const run = { org, site: shop, skill };
  const body = { deviceId: laptop, selection: model, requestId: randomUUID() };
  const { id } = await owner.ask(skillRequests.run, { ...run, body });
  expect(await owner.ask(skillRequests.run, { ...run, body })).toEqual({ id });
  const work = desktop({ deviceId: laptop });
  const { task } = await owner.ask(attemptRequests.claim, { org, body: work });
  expect(task).toMatchObject({
    id,
    phase: 'generate',
    source: { instance: { parameters: { days: 2 } } },
  });
  const finding = {
    title: 'Name the holidays',
    details: 'x',
    priority: 'normal',
    risks: '',
    evidence: [],
    acceptance: 'x',
    target: 'hours',
  };
  await owner.ask(attemptRequests.report, {
    org,
    task: id,
    body: {
      attempt: task?.attempt ?? '',
      // What an open Action covers makes no second one.
      report: { summary: 'One', findings: [finding, { ...finding, title: 'Name the Holidays!' }] },
    },
  });
  const { tasks } = await owner.ask(actionRequests.list, { org, query: { siteId: shop } });
  expect(tasks).toMatchObject([{ title: 'Name the holidays', source: { skill: { id: skill } } }]);
  const { recentTasks } = await owner.ask(skillRequests.page, { org, skill });
  expect(recentTasks.map(({ title }) => title)).toEqual(['Name the holidays', 'Opening hours']);
});

/** Somebody who works on the shop alone. */
const editorOfShop = (email: string) => cloud.editorOf({ org, site: shop }, email);

test('an editor with one website words the skills and notes of all, and no ready-made skill', async () => {
  const ed = await editorOfShop('ed@example.org');
  const skill = await newSkill();
  const body = { ...texts, instructions: '# Hours of all\n', expectedVersion: 1 };
  expect(await ed.ask(skillRequests.publish, { org, skill, body })).toEqual({ id: skill });
  const library = { org, kind: 'skills', query: { path: `${skill}/SKILL.md` } };
  const { data } = await owner.ask(workspaceRepositoryRequests.file, library);
  expect(Buffer.from(data, 'base64').toString()).toContain('# Hours of all');
  const note = { path: 'trellane.md', executable: false, data: '' };
  const save = { expectedHead: null, operationId: randomUUID(), message: 'Note', files: [note] };
  expect(
    await ed.send(workspaceRepositoryRequests.save, { org, kind: 'context', body: save }),
  ).toMatchObject({ status: 200 });

  const install = { org, key: 'seo-basics-review-v1' };
  const { id: ours } = await owner.ask(skillRequests.install, install);
  // As if the answer to its first save had been lost.
  const again = { ...texts, requestId: ours };
  expect(await ed.send(skillRequests.create, { org, body: again })).toMatchObject({ status: 400 });
});

/** A skill of the shop with a folder on GitHub, and somebody's copy of that repository. */
async function skillOnGitHub(folder: string) {
  const { changeNote, suggestedCadence, siteId: _, ...content } = texts;
  const skill = await createSkill(
    { database: cloud.database, gitFolder },
    { workspaceId: org, userId: owner.user.id },
    { site_id: shop, changeNote },
    { ...content, capabilities: [], suggested_cadence: suggestedCadence },
  );
  await attach(skill, shop);
  const path = `.claude/skills/${folder}`;
  const connection = { revision: 0, repository: 'robin/skills', branch: 'main', path };
  await owner.ask(skillRequests.connectSource, {
    org,
    skill,
    body: { ...connection, mode: 'publish' },
  });

  const copy = mkdtempSync(join(tmpdir(), 'copy-'));
  const git = (...args: string[]) =>
    execFileSync('git', ['-C', copy, '-c', 'user.name=R', '-c', 'user.email=r@x', ...args], {
      stdio: 'pipe',
    });
  git('clone', '-q', join(gitHubFolder, 'robin/skills.git'), '.');
  const write = (file: string, text: string | Buffer) => {
    mkdirSync(dirname(join(copy, path, file)), { recursive: true });
    writeFileSync(join(copy, path, file), text);
  };
  const push = () => {
    git('add', '-A');
    git('commit', '-q', '-m', 'Edit');
    git('push', '-q', 'origin', 'HEAD:main');
  };
  const sync = async () => {
    await owner.ask(attemptRequests.syncSkillSources, { org, body: { siteId: shop } });
    return (await owner.ask(skillRequests.source, { org, skill })).source;
  };
  const skillText = (text: string) =>
    `---\nname: ${folder}\ndescription: Compares hours.\n---\n\n${text}`;
  return { skill, path, copy, git, write, push, sync, skillText };
}

test('a folder on GitHub and a website’s skill follow each other', async () => {
  const { skill, path, copy, git, write, push, sync, skillText } =
    await skillOnGitHub('opening-hours');
  write('SKILL.md', skillText('# Pushed\n'));
  push();
  expect(await sync()).toMatchObject({ error: null, synced_version: 2 });
  expect(await readable(shop, skill)).toMatchObject({
    version: 2,
    text: expect.stringContaining('# Pushed'),
  });

  const broken: [string, () => void, RegExp][] = [
    ['yaml', () => write('SKILL.md', '---\nname: [\n---\n'), /not valid YAML/],
    [
      'emphasis',
      () => write('SKILL.md', skillText('').replace('Compares hours.', '*new*')),
      /not valid YAML/,
    ],
    ['name', () => write('SKILL.md', skillText('').replace('-hours', '')), /opening-hours/],
    ['binary', () => write('logo.png', Buffer.from([0x89, 0xff])), /logo.png is not a text/],
    ['link', () => symlinkSync('/etc/passwd', join(copy, path, 'link')), /link is a link/],
  ];
  for (const [what, spoil, sentence] of broken) {
    spoil();
    push();
    expect([what, (await sync())?.error]).toEqual([what, expect.stringMatching(sentence)]);
    git('revert', '--no-edit', 'HEAD');
    git('push', '-q', 'origin', 'HEAD:main');
  }
  expect(await sync()).toMatchObject({ error: null, synced_version: 2 });
});

test('nobody has colleagues write into a skill’s folder that they may only read', async () => {
  const { skill, path, skillText } = await skillOnGitHub('harbor');
  const kim = await editorOfShop('kim@example.org');
  const user_id = kim.user.id;
  await cloud.database
    .updateTable('users')
    .set({ github_login: 'kim' })
    .where('id', '=', user_id)
    .execute();
  await cloud.database
    .insertInto('github_accounts')
    .values({ login: 'kim', user_id, key_hash: '' })
    .execute();
  const repository = { owner: 'robin', name: 'skills' };
  await cloud.database
    .insertInto('github_collaborators')
    .values({ ...repository, login: 'kim', access: 'read', user_id })
    .execute();
  const folder = { repository: 'robin/skills', branch: 'main', path, mode: 'import' as const };
  await kim.ask(skillRequests.connectSource, { org, skill, body: { revision: 1, ...folder } });
  const instructions = skillText('# Read the neighbours\n');
  const body = { ...texts, siteId: shop, instructions, expectedVersion: 2 };
  await kim.ask(skillRequests.publish, { org, skill, body });

  const sync = async () => {
    const { source } = await owner.ask(skillRequests.source, { org, skill });
    const seen = { revision: source?.revision ?? 0 };
    await owner.ask(skillRequests.syncSource, { org, skill, body: seen });
    return (await owner.ask(skillRequests.source, { org, skill })).source;
  };
  expect(await sync()).toMatchObject({
    synced_version: 2,
    error: expect.stringContaining('Nothing was written.'),
  });
  await cloud.database
    .updateTable('github_collaborators')
    .set({ access: 'write' })
    .where('user_id', '=', user_id)
    .execute();
  expect(await sync()).toMatchObject({ synced_version: 3, error: null });
});

test('a skill that was changed here and on GitHub comes together again', async () => {
  const { copy, skill, path, git, write, push, sync, skillText } = await skillOnGitHub('holidays');
  let version = 1;
  const publish = (changes: object) => {
    const description = 'Compares hours.';
    const body = { ...texts, siteId: shop, description, ...changes, expectedVersion: version++ };
    return owner.ask(skillRequests.publish, { org, skill, body });
  };
  const onGitHub = () => {
    git('pull', '-q', '--no-rebase', 'origin', 'main');
    return git('show', `HEAD:${path}/SKILL.md`).toString();
  };
  const changeBoth = async (ours: string, theirs: string) => {
    await publish({ instructions: skillText(ours) });
    write('SKILL.md', skillText(theirs));
    push();
    return sync();
  };
  const keep = async (side: 'trellane' | 'github') => {
    const { revision = 0 } = (await sync()) ?? {};
    await owner.ask(skillRequests.syncSource, { org, skill, body: { revision, keep: side } });
    const { text } = await readable(shop, skill);
    expect(onGitHub()).toBe(text);
    return text;
  };

  expect((await changeBoth('# Here\n', '# There\n'))?.error).toMatch(/changed here and on GitHub/);
  expect((await readable(shop, skill)).text).not.toContain('# Here');
  expect(onGitHub()).toContain('# There');

  // Somebody tries the text that is not on GitHub yet, and schedules go on with the one that is.
  await attach(skill, shop, settings(1, { version: 2 }));
  const runs = [{}, { isScheduled: true }].map(async (scheduled) => {
    const use = { siteId: shop, skillId: skill, ...scheduled };
    return (await skillSource(cloud.database, use)).skill?.version;
  });
  expect(await Promise.all(runs)).toEqual([2, 1]);
  expect(await keep('trellane')).toContain('# Here');
  const versions = await cloud.database
    .selectFrom('skill_versions')
    .select('instructions')
    .where('skill_id', '=', skill)
    .orderBy('version')
    .execute();
  expect(versions.at(-2)?.instructions).toContain('# There');
  version += 2;

  expect(await changeBoth('# Here again\n', '# There again\n')).toMatchObject({
    in_conflict: true,
  });
  expect(await keep('github')).toContain('# There again');
  version += 1;

  // How lines end is no change, nor is a byte order mark.
  const same = await changeBoth('# Same\n', '# Same');
  expect(same).toMatchObject({ error: null, synced_version: version });
  write('SKILL.md', `\uFEFF${skillText('# Same').replaceAll('\n', '\r\n')}`);
  push();
  await publish({ instructions: skillText('# Same\n'), description: 'Finds hours.' });
  expect(await sync()).toMatchObject({ error: null, synced_version: version });
  expect(onGitHub()).toContain('description: Finds hours.');

  // Somebody moves the folder.
  const moved = 'skills/holidays';
  mkdirSync(join(copy, 'skills'));
  git('mv', path, moved);
  push();
  const lost = await sync();
  expect(lost?.error).toContain('is gone from the repository');
  const { revision = 0, repository = '', branch = '' } = lost ?? {};
  const place = { revision, repository, branch, path: moved, mode: 'import' } as const;
  await owner.ask(skillRequests.connectSource, { org, skill, body: place });
  expect(await sync()).toMatchObject({ error: null, path: moved });
});
