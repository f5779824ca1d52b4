import { type RefObject, useEffect, useState } from 'react';
import { autoDockNotice } from './notice-store.ts';

const MIN_CARD_WIDTH = 240;
const GAP = 12;
const MOST_TRIES = 3;

/** How wide the card may be beside the message fields; infinite where it stands over none. */
export function cornerRoom(card: Element): number {
  const own = card.getBoundingClientRect();
  const rooms = [...document.querySelectorAll('.composer')]
    .filter((composer) => composer.checkVisibility({ visibilityProperty: true }))
    .map((composer) => composer.getBoundingClientRect())
    .filter(
      (box) =>
        box.width > 0 &&
        box.height > 0 &&
        box.left < own.right &&
        box.right > own.left &&
        box.top < own.bottom &&
        box.bottom > own.top,
    )
    .map((box) => own.right - box.right - GAP);
  return Math.min(...rooms);
}

interface Placement {
  card: RefObject<HTMLElement | null>;
  version: string;
  isOpen: boolean;
  isOpenedByPerson: boolean;
  showsNotes: boolean;
  composerChanges: number;
}

/** Keeps an open card beside the message fields. True while it stands over one, as the person wanted it open. */
export function usePlacement(options: Placement): boolean {
  const { card, version, isOpen, isOpenedByPerson, showsNotes, composerChanges } = options;
  const [isCovering, setCovering] = useState(false);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a message field that comes or goes changes the room
  useEffect(() => {
    const element = card.current;
    if (!isOpen || !element) return;
    function place(element: HTMLElement) {
      element.style.width = '';
      for (let tries = 0; tries < MOST_TRIES; tries++) {
        const room = cornerRoom(element);
        if (room === Number.POSITIVE_INFINITY) return setCovering(false);
        if (room < MIN_CARD_WIDTH) break;
        element.style.width = `${Math.floor(room)}px`;
      }
      element.style.width = '';
      setCovering(isOpenedByPerson);
      if (!isOpenedByPerson && !showsNotes) autoDockNotice(version);
    }
    const again = () => place(element);
    again();
    const sizes = new ResizeObserver(again);
    for (const box of document.querySelectorAll('.composer, .workbench-centre')) sizes.observe(box);
    // A hidden conversation keeps its size, and so does one that shows again.
    const shown = new MutationObserver(again);
    shown.observe(document.body, {
      subtree: true,
      attributeFilter: ['data-hidden', 'data-shown'],
    });
    window.addEventListener('resize', again);
    element.addEventListener('animationend', again);
    return () => {
      sizes.disconnect();
      shown.disconnect();
      window.removeEventListener('resize', again);
      element.removeEventListener('animationend', again);
    };
  }, [card, version, isOpen, isOpenedByPerson, showsNotes, composerChanges]);
  return isOpen && isCovering;
}
