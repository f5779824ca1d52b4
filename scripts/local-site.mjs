// `npm run local`: what a person does in the window of the Local app, which the one of `npm start` doesn't have.
// Without more it lists the websites; `new NAME`, `start NAME` and `stop NAME` work on one, and `open` opens the app
// again after it has ended.
import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { localHome, openLocalApp } from './local-app.mjs';
import { root } from './set-up.mjs';

const [action = 'list', name = ''] = process.argv.slice(2);
const home = localHome();
const CLOSED = 'The Local app does not run. Run "npm start" or "npm run local -- open" first.';
if (action === 'open') {
  const app = openLocalApp(join(root, '.trellane/Local.app'));
  await new Promise((resolve) => app.on('exit', resolve));
  process.exit();
}

/** Asks in the app's own words. */
async function ask(query, variables) {
  const { port, authToken } = connection();
  const answer = await fetch(`http://127.0.0.1:${port}/graphql`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${authToken}` },
    body: JSON.stringify({ query, variables }),
  }).catch(() => fail(CLOSED));
  const { data, errors } = await answer.json();
  if (errors?.length) fail(errors[0].message);
  return data;
}

function connection() {
  const file = join(home, 'Library/Application Support/Local/graphql-connection-info.json');
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return fail(CLOSED);
  }
}

function fail(message) {
  console.error(message);
  process.exit(1);
}

const sites = async () => (await ask('{ sites { id name domain path url status } }')).sites;
const CHANGES = {
  start: 'mutation($id: ID!){startSite(id:$id){id status}}',
  stop: 'mutation($id: ID!){stopSite(id:$id){id status}}',
};

let password;
if (action === 'new') {
  if (!/^[a-z0-9-]+$/.test(name)) fail('Name the website in small letters, digits and dashes.');
  password = randomBytes(8).toString('hex');
  const input = {
    name,
    domain: `${name}.local`,
    path: join(home, 'Local Sites', name),
    environment: 'preferred',
    wpAdminUsername: 'admin',
    wpAdminPassword: password,
    wpAdminEmail: 'admin@local.invalid',
    goToSite: false,
  };
  await ask('mutation($input: AddSiteInput!){ addSite(input: $input){ id status } }', { input });
} else if (action !== 'list') {
  const site = (await sites()).find((known) => known.name === name);
  if (!CHANGES[action] || !site) fail('Use: npm run local -- new|start|stop NAME');
  await ask(CHANGES[action], { id: site.id });
}

const isSettled = ({ status }) => status === 'running' || status === 'halted';
while (action !== 'list' && !(await sites()).every(isSettled)) await pause(500);
for (const { name, status, url, path } of await sites())
  console.log(`${name}: ${status}, ${url}, ${path.replace('~', home)}`);
if (password) console.log(`Sign in as admin, password ${password}`);
