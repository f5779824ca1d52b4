/*
 * Draws the bar above a terminal: a status text on the left, and on the right the buttons that fit
 * the current state. It keeps no state of its own. The display it is given decides between three
 * cases: a running program, a stopped one, and no state at all, where a retry is offered once
 * nothing is working. Presses go back through the callbacks: onStart and onStop act on this
 * terminal, while openTerminal asks for a program elsewhere.
 */
import type { ReactNode } from 'react';
import type { TerminalProgram, TerminalState } from '../../shared/bridge/index.ts';
import { Button } from '../kit/index.ts';
import { ownedCopy, t, useLocale } from '../language/index.ts';
import type { TerminalDisplay } from './connection.ts';
import type { OpenTerminal } from './terminal-surface.tsx';

type TerminalControlsProps = {
  display: TerminalDisplay;
  openTerminal: OpenTerminal;
  onStart: (program: TerminalProgram, resume?: boolean) => void;
  onStop: () => void;
  onRetry: () => void;
};

const AI_TOOLS = { 'claude-code': 'Claude Code', codex: 'Codex' } as const;
const aiTools = ['claude-code', 'codex'] as const;

const programName = (program: TerminalProgram) =>
  program === 'shell' ? ownedCopy('Shell') : AI_TOOLS[program];

/** Says what the terminal does, and offers what can be done next. */
export function TerminalControls({
  display: { state, working },
  openTerminal,
  onStart,
  onStop,
  onRetry,
}: TerminalControlsProps) {
  useLocale();
  const program = state?.program;
  // Undefined for the shell and while there is no state, which leaves out the two buttons for
  // going on with a conversation.
  const tool = program === 'shell' ? undefined : program;
  // While something runs, both tools are offered, since they open elsewhere. Once a tool has
  // stopped, its own button is left out, because resuming and a new conversation already stand for
  // it: a stopped codex leaves only Claude Code here.
  const toolButtons = aiTools
    .filter((other) => state?.running || other !== tool)
    .map((other) => (
      <Control
        key={other}
        disabled={working && !state?.running}
        onClick={() => openTerminal(other)}
      >
        {AI_TOOLS[other]}
      </Control>
    ));
  return (
    <div className="flex flex-wrap items-center justify-end gap-1 border-line border-b py-1 pr-2 pl-4">
      <span role="status" className="mr-auto text-muted text-small">
        {working ? t('common.TerminalSurfaceOpeningTerminal') : statusText(state)}
      </span>
      {state?.running && (
        <>
          {toolButtons}
          <Control onClick={onStop}>{t('common.TerminalSurfaceStop')}</Control>
        </>
      )}
      {state && !state.running && (
        <>
          {tool && (
            <>
              <Control disabled={working} onClick={() => onStart(tool, true)}>
                {t('common.TerminalSurfaceResume')} {programName(tool)}
              </Control>
              <Control disabled={working} onClick={() => openTerminal(tool, true)}>
                {ownedCopy('New conversation')}
              </Control>
            </>
          )}
          <Control
            disabled={working}
            onClick={() => (tool ? openTerminal('shell') : onStart('shell'))}
          >
            {t('common.TerminalSurfaceOpenShell')}
          </Control>
          {toolButtons}
        </>
      )}
      {!state && !working && (
        <Control onClick={onRetry}>{t('common.TerminalSurfaceRetry')}</Control>
      )}
    </div>
  );
}

/**
 * The order matters: the exit code counts only once a program is known and no longer runs. Null is
 * compared strictly, so that exit code 0 is still told as an exit with its number.
 */
function statusText(state: TerminalState | undefined): string {
  if (!state?.program) return t('common.TerminalSurfaceLocalTerminal');
  if (state.running) return programName(state.program);
  return state.exitCode === null
    ? t('common.TerminalSurfaceTerminalStopped')
    : t('common.TerminalSurfaceProcessExitedTemplate88', { value1: state.exitCode });
}

const Control = (props: { disabled?: boolean; onClick: () => void; children: ReactNode }) => (
  <Button variant="ghost" size="sm" {...props} />
);
