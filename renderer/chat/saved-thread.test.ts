import { expect, test } from 'vitest';
import type { SavedMessage } from '../../shared/cloud/index.ts';
import { savedThread } from './saved-thread.ts';

test('what a teammate writes is theirs, and stands there whole also where it begins like a message of ours', () => {
  const content =
    'Help me connect SiteGround for hosting 0000000a-000b-000c-000d-00000000000e. Read brightfen-add-hosting and use this exact hosting. Print it.';
  const said = { role: 'user', content, images: [], tool_activity: [] } as object as SavedMessage;
  const [own, theirs] = savedThread('', '', [said, { ...said, by_other: true }]);
  expect(own).toMatchObject({ author: 'Trellane', text: 'Connect SiteGround' });
  expect(theirs).toMatchObject({ author: 'Teammate', text: content });
});
