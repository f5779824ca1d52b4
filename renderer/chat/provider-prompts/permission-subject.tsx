import { useEffect, useEffectEvent, useRef } from 'react';
import type { PermissionSubject } from '../../../shared/runs/index.ts';
import type { LabelKey } from '../../../shared/texts/index.ts';
import { keyboardScroller } from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import { visibleText } from './visible-text.ts';

const NAMES: Readonly<Record<string, LabelKey>> = {
  command: 'chat.PermissionCommand',
  server: 'chat.PermissionOnServer',
  folder: 'chat.PermissionFolder',
  file: 'chat.PermissionFile',
  'files-under': 'chat.PermissionFilesUnder',
  address: 'chat.PermissionAddress',
  page: 'chat.PermissionPage',
  websites: 'chat.PermissionWebsites',
  input: 'chat.PermissionInput',
  permissions: 'chat.PermissionPermissions',
  scope: 'chat.PermissionScope',
};

/** Of what is on the screen: the last lines stay in sight, to read on from. */
const PAGE = 0.8;

type SubjectProps = {
  parts: readonly PermissionSubject[];
  /** Tells whether every line of it was on the screen. */
  onSight: (isSeen: boolean) => void;
};

/** What a permission is about, as it is: whole, in the order of its signs, and with those that can't be seen. */
export function Subject({ parts, onSight }: SubjectProps) {
  const t = useT();
  const whole = useRef<HTMLElement>(null);
  const end = useRef<HTMLDivElement>(null);
  /** From its beginning, without a gap, as its lines break at this width. */
  const seen = useRef({ width: 0, to: 0 });
  const isRead = useRef(false);
  const look = useEffectEvent(() => {
    const place = whole.current;
    if (!place || !end.current || isRead.current) return;
    const { clientWidth: width } = place;
    const [first] = place.children as HTMLCollectionOf<HTMLElement>;
    if (width !== seen.current.width) seen.current = { width, to: first?.offsetTop ?? 0 };
    const { from, to } = partOnScreen(place);
    // A jump to the end passes over what stands between empty lines.
    if (from <= seen.current.to) seen.current.to = Math.max(seen.current.to, to);
    isRead.current = seen.current.to >= end.current.offsetTop;
    onSight(isRead.current);
  });
  /** Keys move it at once: sliding to its end, lines would flash by and count as read, or be skipped where it jerks. */
  const turn = useEffectEvent((event: KeyboardEvent) => {
    const place = whole.current;
    if (!place || event.target !== place) return;
    const { key, metaKey, shiftKey } = event;
    const isToBeginning = key === 'Home' || (key === 'ArrowUp' && metaKey);
    const isToEnd = key === 'End' || (key === 'ArrowDown' && metaKey);
    const isPage = key === 'PageDown' || (key === ' ' && !shiftKey);
    if (!isToBeginning && !isToEnd && !isPage) return;
    event.preventDefault();
    look();
    const { from, to } = partOnScreen(place);
    const nextPage = place.scrollTop + (to - from) * PAGE;
    const top = isToBeginning ? 0 : isToEnd ? place.scrollHeight : nextPage;
    place.scrollTo({ top, behavior: 'instant' });
  });
  useEffect(() => {
    look();
    const events = ['scroll', 'resize', 'animationend'];
    for (const event of events) window.addEventListener(event, look, true);
    window.addEventListener('keydown', turn);
    return () => {
      for (const event of events) window.removeEventListener(event, look, true);
      window.removeEventListener('keydown', turn);
    };
  }, []);
  return (
    <section
      ref={(element) => {
        whole.current = element;
        return keyboardScroller(element);
      }}
      aria-label={t('chat.PermissionSubject')}
      className="permission-subject"
    >
      {parts.map(({ name, text }, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the parts have no other name
        <div key={`${place}:${name}`}>
          <h3 className="text-muted text-small">
            {Object.hasOwn(NAMES, name) && NAMES[name] ? t(NAMES[name]) : visibleText(name)}
          </h3>
          <pre dir="ltr">{visibleText(text)}</pre>
        </div>
      ))}
      <div ref={end} className="h-px" />
    </section>
  );
}

/** From where to where its content can be seen, between the title and the buttons of a dialog in a small window. */
function partOnScreen(whole: HTMLElement) {
  const { x, width, top, bottom } = whole.getBoundingClientRect();
  const isHidden = (y: number) => !whole.contains(document.elementFromPoint(x + width / 2, y));
  let from = top;
  let to = bottom;
  while (from < to && isHidden(from)) from++;
  while (from < to && isHidden(to)) to--;
  const start = whole.scrollTop - top;
  return { from: start + from, to: start + to };
}
