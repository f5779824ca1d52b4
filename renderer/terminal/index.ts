export { TerminalSurface } from './terminal-surface.tsx';
