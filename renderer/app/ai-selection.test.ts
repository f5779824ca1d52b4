// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { ProviderId, ProviderStatus } from '../../shared/bridge/index.ts';
import { defaultSelection, savedSelection } from './ai-selection.ts';

/**
 * Takes the models as words with a star behind the default: 'a b*' makes a and b, with b the
 * default. An empty text makes no models, since the empty word is filtered out.
 */
const tool = (id: ProviderId, models: string, connected = true): ProviderStatus => ({
  id,
  name: id,
  installed: true,
  connected,
  label: id,
  models: models
    .split(' ')
    .filter(Boolean)
    .map((name) => ({
      id: name.replace('*', ''),
      label: name,
      isDefault: name.endsWith('*'),
      efforts: [],
    })),
});

// The preferred model wins although its tool comes second and the first has a default. In the last
// case one tool has no models and the other no connection, so neither is usable.
test.each<[string, ProviderStatus[], string | undefined]>([
  [
    'the preferred model',
    [tool('claude-code', 'a*'), tool('codex', 'b gpt-6-astra')],
    'gpt-6-astra',
  ],
  ['the first tool’s default', [tool('claude-code', 'a b*'), tool('codex', 'c')], 'b'],
  ['the first model without a default', [tool('codex', 'c d')], 'c'],
  [
    'no tool without models or connection',
    [tool('codex', ''), tool('claude-code', 'a', false)],
    undefined,
  ],
])('a person starts with %s', (_, providers, model) => {
  expect(defaultSelection(providers)?.model).toBe(model);
});

// An empty model passes, as only its type is checked. The text 'null' parses, but taking fields
// from it throws, and that ends as undefined just like broken JSON.
test.each([
  ['{"provider":"codex","model":""}', { provider: 'codex', model: '' }],
  ['{"provider":"openai","model":"a"}', undefined],
  ['{"provider":"codex"}', undefined],
  ['{', undefined],
  ['null', undefined],
])('the saved choice %s', (text, expected) => {
  localStorage.setItem('trellane-ai-selection', text);
  expect(savedSelection()).toEqual(expected);
});
