export { STUDIED_PARTS, WebsiteStudy } from './website-study.tsx';
