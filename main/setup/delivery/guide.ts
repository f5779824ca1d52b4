/*
 * Builds one long text for a delivery mode: the workflow skill's procedure first, then each chosen
 * reference under its own path, with blank lines between. The mode alone decides which references
 * go in, by its method folder and by the two route checks. The version of that same skill is
 * looked up once, when the module loads.
 */
import { bundle } from '../../../content/index.ts';
import { type DeliveryMode, localRoute, stagingRoute } from '../../../shared/cloud/index.ts';
import { systemProcedure, systemReference } from '../../context/runtime-content/index.ts';

export const WORKFLOW_SKILL = 'brightfen-website-ci-cd';
export const STAGING_SKILL = 'brightfen-staging';

const METHODS: Readonly<Record<DeliveryMode, string>> = {
  production: 'direct-production',
  staging: 'staging-production',
  'local-production': 'local-production',
  'local-first': 'local-staging-production',
};

/** The setup skill with everything that it says about this route. */
export const setupGuide = (mode: DeliveryMode): string =>
  [
    systemProcedure(WORKFLOW_SKILL),
    ...workflowReferences(mode).map((path) => `${path}:\n${systemReference(path)}`),
  ].join('\n\n');

function workflowReferences(mode: DeliveryMode): string[] {
  // For the mode local-first this is methods/local-staging-production, whose setup.md and
  // verify.md are then listed.
  const method = `methods/${METHODS[mode]}`;
  const workflow = [
    'setup.md',
    'references/transitions.md',
    `${method}/setup.md`,
    `${method}/verify.md`,
    ...(localRoute(mode)
      ? [
          'references/wordpress/setup.md',
          'references/wordpress/local.md',
          'references/wordpress/mamp.md',
          'examples/inspect-wordpress.py',
        ]
      : []),
    ...(stagingRoute(mode) ? ['references/staging-environment.md'] : []),
  ];
  // Kept apart from the list above because these files lie in the folder of the other skill and
  // get its prefix below.
  const staging = stagingRoute(mode)
    ? [
        'SKILL.md',
        'existing-same-server.md',
        'existing-other-server.md',
        'create-same-server.md',
        'create-brightfen.md',
      ]
    : [];
  return [
    ...workflow.map((file) => `system-skills/${WORKFLOW_SKILL}/${file}`),
    ...staging.map((file) => `system-skills/${STAGING_SKILL}/${file}`),
  ];
}

/** Kept with every assessment, since it says by which edition the checks were made. */
export const skillVersion =
  bundle.skills.find(({ id }) => id === WORKFLOW_SKILL)?.version ?? 'unknown';
