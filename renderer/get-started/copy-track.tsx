/*
 * Draws one labelled progress bar for a copy and states the same progress in words, both on screen
 * and for assistive technology. The percentage comes from the state first and the byte counts
 * second; the visible text and the spoken text are then built on top of it.
 */
import { useId } from 'react';
import type { CloneTrack } from '../../shared/bridge/index.ts';
import { useT } from '../language/index.ts';
import { cloneBytes } from './copy-progress.ts';
import './copy-track.css';

interface TrackProps {
  label: string;
  track: CloneTrack;
  detail?: string | undefined;
}

/** How much of the files, or of the database, has arrived. */
export function Track({ label, track, detail }: TrackProps) {
  const t = useT();
  const name = useId();
  const { state, receivedBytes, expectedBytes } = track;
  const isDone = state === 'received' || state === 'verified';
  const isMoving = state === 'transferring' || state === 'preparing';
  // A finished state gives 100 whatever the byte counts say. Otherwise 2047 of 2048 bytes floors
  // to 99, and more bytes than expected stop at 100. A missing or zero total leaves it undefined,
  // so nothing is divided by zero.
  const percent = isDone
    ? 100
    : expectedBytes
      ? Math.min(100, Math.floor((receivedBytes / expectedBytes) * 100))
      : undefined;
  // The helpers below are hoisted, but they read these constants: this call must stay after
  // `isDone`, and `spoken()` must run after `percent` and `value` are set.
  const value = valueText();
  return (
    <div className="flex flex-col gap-1">
      <div className="flex flex-wrap justify-between gap-x-4">
        <span id={name} className="text-strong">
          {label}
        </span>
        <span className="text-muted">{[detail, value].filter(Boolean).join(' · ')}</span>
      </div>
      <div
        role="progressbar"
        aria-labelledby={name}
        aria-valuemin={0}
        aria-valuemax={100}
        aria-valuenow={percent}
        aria-valuetext={spoken()}
        className="clone-track"
        data-unknown={(percent === undefined && isMoving) || undefined}
      >
        <span style={{ inlineSize: `${percent ?? 0}%` }} />
      </div>
    </div>
  );

  function valueText() {
    if (state === 'pending') return t('onboarding.OnboardingCopyNotStarted');
    if (state === 'preparing') return t('onboarding.OnboardingCopyTheHostingServerIsPreparingIt');
    const received = cloneBytes(receivedBytes);
    return expectedBytes && !isDone
      ? t('onboarding.bytesProgress', { received, total: cloneBytes(expectedBytes) })
      : t('onboarding.bytesReceived', { received });
  }

  function spoken() {
    if (percent !== undefined) return `${percent}%, ${value}`;
    return isMoving ? t('onboarding.unknownTotal', { value }) : value;
  }
}
