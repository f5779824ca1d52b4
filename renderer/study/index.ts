export { WebsiteStudy } from './website-study.tsx';
