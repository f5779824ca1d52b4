/*
 * Turns the shared update state and the notice's presentation into a small status bar button. It
 * renders only while the notice is both visible and docked, and a click hands the version back to
 * the notice store through `openNotice`.
 */
import { Download } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { useT } from '../language/index.ts';
import {
  isDocked,
  noticeVisible,
  openNotice,
  takeFocus,
  useNoticePresentation,
  useStatusbarSlot,
} from './notice-store.ts';
import { indicatorLabel } from './notice-texts.ts';
import { useUpdateState } from './use-update-state.ts';

/** The docked update notice, as one word in the status bar. */
export function UpdateStatusIndicator() {
  const t = useT();
  const state = useUpdateState();
  const presentation = useNoticePresentation();
  const button = useRef<HTMLButtonElement>(null);
  useStatusbarSlot();
  const docked = noticeVisible(state) && isDocked(presentation, state);
  const { focus } = presentation;
  useEffect(() => {
    // `takeFocus` stands last so that it is asked only once the button is on screen and the focus
    // is meant for it.
    if (docked && focus === 'indicator' && takeFocus('indicator')) button.current?.focus();
  }, [docked, focus]);

  // Returns after the hooks, because React needs them in the same order on every render.
  if (!docked) return null;
  const { version } = state;
  const label = indicatorLabel(state);
  return (
    <button
      ref={button}
      type="button"
      title={`Trellane v${version}: ${label}`}
      aria-label={t('common.UpdateStatusIndicatorShowUpdateTemplate28', {
        value1: label,
        value2: version,
      })}
      onClick={() => openNotice(version)}
    >
      <Download className="size-3" />
      {label}
    </button>
  );
}
