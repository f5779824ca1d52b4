import type { Catalog } from '../index.ts';
import actions from './actions.ts';
import chat from './chat.ts';
import common from './common.ts';
import connections from './connections.ts';
import elsewhere from './elsewhere.ts';
import native from './native.ts';
import onboarding from './onboarding.ts';
import problems from './problems.ts';
import settings from './settings.ts';
import spoken from './spoken.ts';
import support from './support.ts';
import websites from './websites.ts';

export const ukrainian: Catalog = {
  elsewhere,
  native,
  actions,
  chat,
  common,
  connections,
  onboarding,
  problems,
  settings,
  spoken,
  support,
  websites,
};
