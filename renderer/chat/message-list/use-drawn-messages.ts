import { type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { savedIdOf, type ThreadMessage } from '../thread/messages.ts';
import { areSameSpans, joinedSpans, type Span } from './spans.ts';

/** Between two messages. */
export const GAP = 20;
/** Enough to fill the view before it was measured. */
const FIRST_DRAWN = 16;
/** Drawn above and below what is seen, so that fast scrolling meets no gap. */
const MARGIN = 1500;
/** Messages come and go in groups, not at every pixel. */
const GROUP = 8;

/**
 * The messages to draw: what is seen, and what must not go while it is out of view, because the focus or an end of
 * the selection is in it. The others leave their room, as high as they were or are likely to be, and the browser
 * holds on to the line that is read when that was wrong.
 */
export function useDrawnMessages(
  messages: readonly ThreadMessage[],
  viewport: RefObject<HTMLElement | null>,
) {
  const list = useRef<HTMLDivElement>(null);
  const [heights] = useState(() => new Map<string, number>());
  const [spans, setSpans] = useState<readonly Span[]>([
    { first: messages.length - FIRST_DRAWN, end: messages.length },
  ]);
  const heightOf = (message: ThreadMessage) =>
    heights.get(savedIdOf(message)) ?? likelyHeight(message);

  /** Draws before the next frame is painted. */
  function draw(wanted: readonly Span[]) {
    const next = joinedSpans(wanted, messages.length);
    if (!areSameSpans(next, spans)) flushSync(() => setSpans(next));
  }

  const look = useEffectEvent(() => {
    // A list out of sight has no sizes, and stays as it is.
    if (!viewport.current || !list.current?.checkVisibility()) return;
    for (const { dataset, offsetHeight } of drawnIn(list.current))
      heights.set(dataset.message ?? '', offsetHeight);
    const { top, height } = viewport.current.getBoundingClientRect();
    const above = top - list.current.getBoundingClientRect().top;
    draw([
      spanBetween(messages.map(heightOf), above - MARGIN, above + height + MARGIN),
      ...heldSpans(list.current, messages),
    ]);
  });

  /** What is copied is all that is selected, drawn or not. */
  const drawSelected = useEffectEvent(() => {
    if (!list.current?.checkVisibility()) return;
    const selected = selectedSpan(list.current, messages);
    if (selected) draw([...spans, selected]);
  });

  useEffect(() => {
    const scroller = viewport.current;
    if (!scroller || !list.current) return;
    const sizes = new ResizeObserver(() => look());
    sizes.observe(scroller);
    sizes.observe(list.current);
    const onScroll = () => look();
    const onCopy = () => {
      drawSelected();
      requestAnimationFrame(() => look());
    };
    scroller.addEventListener('scroll', onScroll, { passive: true });
    document.addEventListener('copy', onCopy, { capture: true });
    return () => {
      sizes.disconnect();
      scroller.removeEventListener('scroll', onScroll);
      document.removeEventListener('copy', onCopy, { capture: true });
    };
  }, [viewport]);

  return {
    list,
    spans,
    /** The height of messages that are not drawn, with the gaps between them. */
    roomOf: (span: Span) =>
      messages
        .slice(span.first, span.end)
        .reduce((sum, message) => sum + heightOf(message) + GAP, -GAP),
  };
}

const drawnIn = (list: HTMLElement) => list.querySelectorAll<HTMLElement>('[data-message]');

/** Of one that was never drawn, by its text in lines of a usual length. */
const likelyHeight = ({ text }: ThreadMessage) => 80 + 20 * Math.ceil(text.length / 90);

function spanBetween(heights: readonly number[], top: number, bottom: number): Span {
  let first = 0;
  let end = 0;
  let below = 0;
  for (const height of heights) {
    if (below < top) first++;
    if (below < bottom) end++;
    below += height + GAP;
  }
  return {
    first: Math.floor((first - 1) / GROUP) * GROUP,
    end: Math.ceil(end / GROUP) * GROUP,
  };
}

/** The messages that hold the focus or an end of the selection. */
function heldSpans(list: HTMLElement, messages: readonly ThreadMessage[]): Span[] {
  const range = selectedRange(list);
  return [document.activeElement, range?.startContainer, range?.endContainer]
    .map((node) => indexOf(node, list, messages))
    .filter((index) => index >= 0)
    .map((index) => ({ first: index, end: index + 1 }));
}

/** From where the selection begins to where it ends; either can be outside. */
function selectedSpan(list: HTMLElement, messages: readonly ThreadMessage[]): Span | undefined {
  const range = selectedRange(list);
  if (!range || range.collapsed) return;
  const last = indexOf(range.endContainer, list, messages);
  return {
    first: indexOf(range.startContainer, list, messages),
    end: last < 0 ? messages.length : last + 1,
  };
}

function selectedRange(list: HTMLElement) {
  const selection = document.getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
  return range?.intersectsNode(list) ? range : undefined;
}

function indexOf(
  node: Node | null | undefined,
  list: HTMLElement,
  messages: readonly ThreadMessage[],
) {
  if (!node || !list.contains(node)) return -1;
  const element = node instanceof Element ? node : node.parentElement;
  const id = element?.closest<HTMLElement>('[data-message]')?.dataset.message;
  return messages.findIndex((message) => savedIdOf(message) === id);
}
