import { expect, test } from 'vitest';
import { connectorIndex } from './connector-index.ts';

const binding = {
  state: 'configured',
  accountId: 'a',
  accountLabel: 'Studio',
  resourceId: 'h',
  resourceName: 'Harbor',
  notes: '',
  revision: 1,
  attention: null,
};
const connector = {
  provider: 'google-analytics',
  settings: 'single-resource',
  binding: null as object | null,
  accounts: [
    { id: 'a', label: 'Studio', status: 'connected' },
    { id: 'b', label: 'Other', status: 'reconnect' },
  ],
};
const index = (view: object) =>
  connectorIndex({ canEdit: true, disabled: false, connectors: [], ...view }, '/core');

test('without a usable answer the agent is told so, and nothing else', () => {
  for (const answer of [undefined, {}, { canEdit: true, disabled: false, connectors: [{}] }]) {
    const text = connectorIndex(answer, '/core');
    expect(text).toContain('Connector status could not be refreshed for this turn.');
    expect(text).not.toContain('## ');
  }
});

test.each([
  [null, '- Status: not set up for this website.', true],
  [{ ...binding, state: 'detached' }, '- Status: left unconfigured on purpose.', true],
  [{ ...binding, state: 'needs-resource' }, '- Status: account chosen;', true],
  [binding, '- Status: set up.', false],
  [{ ...binding, attention: 'account' }, '"Studio" (needs reconnecting under Connectors)', false],
  [{ ...binding, attention: 'resource' }, '"Harbor" (no longer in the account’s list)', false],
  [{ ...binding, notes: `"${'n'.repeat(700)}` }, `- Notes: "\\"${'n'.repeat(599)}…"\n`, false],
])('the binding %o is told as it stands', (saved, line, offersAccounts) => {
  const text = index({ connectors: [{ ...connector, binding: saved }] });
  expect(text).toContain(line);
  const count = '- Connected workspace accounts this website can use: 1.';
  expect(text.includes(count)).toBe(offersAccounts);
  expect(index({ canEdit: false, connectors: [connector] })).not.toContain(count);
});

test('a connector has its procedure, or none in this version', () => {
  const text = index({ connectors: [{ ...connector, provider: 'figma' }, connector] });
  expect(text).toContain('### Figma\n');
  expect(text).toMatch(/- Procedure: \/core\/connectors\/\S+ \(\S+ \S+\)\n- Runs in Trellane/);
  expect(text).toMatch(
    /### google-analytics\n[^#]*- Procedure: none in this version of Trellane\./,
  );
});

const url = 'https://www.figma.com/design/aB3';
const reference = {
  url: `${url}?node-id=1-2`,
  nodeId: '1:2',
  title: 'Home',
  notes: '',
  notesInDocument: true,
  verification: 'verified',
};
test.each([
  [60, false, '\n\n10 remembered links are listed in'],
  [51, false, '\n\n1 remembered link is listed in'],
  [50, true, '\n\nMore remembered links are listed in'],
  [50, false, undefined],
])('of %i remembered designs 50 are listed', (total, more, rest) => {
  const references = Array.from({ length: Math.min(total, 60) }, () => reference);
  const text = index({ figmaReferences: { total, more, references } });
  const line =
    '- "https://www.figma.com/design/aB3?node-id=1-2": frame 1:2, "Home"; opened with the website’s Figma account; older notes are in the website’s documents\n';
  expect(text.split(line)).toHaveLength(51);
  if (rest) expect(text).toContain(rest);
  else expect(text).not.toContain('remembered link');
});

test('a remembered link to anywhere else drops the designs and keeps the connectors', () => {
  for (const foreign of ['https://evil.example/design/aB3', `${url}?node-id=1-2&x=1`]) {
    const references = [{ ...reference, url: foreign }];
    const text = index({
      connectors: [connector],
      figmaReferences: { total: 1, more: false, references },
    });
    expect(text).toContain('- Status: not set up');
    expect(text).not.toContain('Remembered Figma');
  }
});
