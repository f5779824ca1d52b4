export { TerminalSurface, type TerminalSurfaceProps } from './terminal-surface.tsx';
