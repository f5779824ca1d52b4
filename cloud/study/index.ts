export { forgettingStudy } from './forget.ts';
export type { StudyDocument } from './manifest.ts';
export { studyProgress } from './progress.ts';
export { enrollStudy, prepareStudy, recordStudy } from './study.ts';
