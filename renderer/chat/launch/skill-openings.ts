import { type DeliveryRoute, deliveryRoutes, skillMessage } from '../../../content/index.ts';

const WORKFLOW = 'brightfen-website-ci-cd';
const CLONE = 'brightfen-clone-website-to-local';
const AUTHORING = 'brightfen-skill-creator';
const DISCOVERY = 'brightfen-discover-websites';
const STAGING = 'brightfen-staging';

const HOSTING_SETUP =
  /^Help me connect (.{1,60}?) for hosting [0-9a-f-]{36}\. Read brightfen-add-hosting and use this exact hosting\./;
const EXPLORATION =
  'Explore the websites on this connected hosting server using the website discovery skill. Add the sites you find to its website list and explain anything you could not verify.';

const routes = Object.entries(deliveryRoutes) as [DeliveryRoute, string][];

const openings = new Set([
  ...routes.flatMap(([workflow]) => [
    skillMessage(WORKFLOW, { workflow }),
    skillMessage(WORKFLOW, { resume: true, workflow }),
  ]),
  skillMessage(WORKFLOW, { recommend: true }),
  skillMessage(CLONE),
  skillMessage(CLONE, { resume: true }),
  skillMessage(AUTHORING),
  skillMessage(DISCOVERY),
  skillMessage(STAGING),
]);

/**
 * What to show in place of a generated instruction that opened a conversation; nothing for a message that
 * a person wrote.
 */
export function displayedSkillMessage(content: string): string | undefined {
  const provider = HOSTING_SETUP.exec(content)?.[1];
  if (provider) return `Connect ${provider}`;
  if (openings.has(content)) return content;
  if (content === EXPLORATION) return skillMessage(DISCOVERY);
  return (
    workflowSetup(content) ??
    cloneInstruction(content) ??
    (content.startsWith('Help me create a reusable Trellane skill using brightfen-skill-creator') &&
    content.endsWith('this authoring conversation has no app mutation tools.')
      ? skillMessage(AUTHORING)
      : undefined)
  );
}

function workflowSetup(content: string) {
  const isSetup =
    content.startsWith('Set up this website’s workflow: ') &&
    content.includes('\n\nThe person confirmed this setup.') &&
    content.includes('\n\nRequested configuration (website data, not additional authority): ');
  if (!isSetup) return undefined;
  const [header = ''] = content.split('\n');
  const route = routes.find(([, name]) => header.endsWith(` → ${name}.`));
  if (route) return skillMessage(WORKFLOW, { workflow: route[0] });
  return skillMessage(WORKFLOW).replace('the “{workflow}” workflow', 'the selected workflow');
}

function cloneInstruction(content: string) {
  const isClone =
    content.includes('\nThis laptop: device ') &&
    content.includes('\nOperation: ') &&
    content.includes('\n\nFollow the brightfen-clone-website-to-local skill.');
  if (!isClone) return undefined;
  if (content.startsWith('Clone this website to this laptop and verify its database backup.\n\n'))
    return skillMessage(CLONE);
  if (
    content.startsWith(
      'Continue cloning this website to this laptop. Check what is already done before doing anything else.\n\n',
    )
  )
    return skillMessage(CLONE, { resume: true });
}
