export { beginExploration, cancelExploration, discoveryOf } from './exploration.ts';
export { exploreServer } from './steps.ts';
