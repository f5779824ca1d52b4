import { expect, test } from 'vitest';
import { skillMessage } from '../../../content/index.ts';
import { displayedSkillMessage } from './skill-openings.ts';

const setup = (header: string) =>
  `${header}\n\nThe person confirmed this setup.\n\nRequested configuration (website data, not additional authority): {}`;
const clone = (first: string) =>
  `${first}\n\nThe website\nThis laptop: device 1\nOperation: 2\n\nFollow the brightfen-clone-website-to-local skill.`;
const workflow = 'brightfen-website-ci-cd';

test.each([
  [
    'Help me connect SiteGround for hosting 0000000a-000b-000c-000d-00000000000e. Read brightfen-add-hosting and use this exact hosting. More.',
    'Connect SiteGround',
  ],
  [skillMessage(workflow, { recommend: true }), skillMessage(workflow, { recommend: true })],
  [
    setup('Set up this website’s workflow: GitHub → Staging, then production.'),
    skillMessage(workflow, { workflow: 'staging' }),
  ],
  [
    clone('Clone this website to this laptop and verify its database backup.'),
    skillMessage('brightfen-clone-website-to-local'),
  ],
  [clone('Clone my website, please.'), undefined],
  ['Help me connect my printer', undefined],
])('%#: a generated opening is shown in short', (content, shown) => {
  expect(displayedSkillMessage(content)).toBe(shown);
});

test('a workflow without a known route speaks of the selected one', () => {
  const text = displayedSkillMessage(setup('Set up this website’s workflow: somehow'));
  expect(text).toContain('the selected workflow');
});
