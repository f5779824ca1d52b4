export { MissingLinks } from './missing-links.tsx';
