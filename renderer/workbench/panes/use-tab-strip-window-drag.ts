/*
 * Turns a mouse press on a tab strip into begin, move and end messages to the desktop window. A
 * press that passes the checks in onPointerDown starts a gesture; without one the later handlers
 * send nothing, as in a browser where window.trellane is absent. Refs hold the gesture, so
 * following the pointer draws nothing anew.
 */
import { type MouseEvent, type PointerEvent, useRef } from 'react';

const DRAG_THRESHOLD = 5;
/** What a press never starts a window drag on, nor a double click a new conversation. */
const TAB_CONTROLS = '[role="tab"], [data-tab], button, [role="menu"]';

const isControl = (event: MouseEvent) =>
  event.target instanceof Element && event.target.closest(TAB_CONTROLS) !== null;

type Gesture = { pointerId: number; x: number; y: number };

/** Moves the desktop window when the empty part of a tab strip is dragged. */
export function useTabStripWindowDrag() {
  const gesture = useRef<Gesture>(undefined);
  const moved = useRef(false);
  const suppressDoubleClick = useRef(false);
  const send = (phase: 'begin' | 'move' | 'end') => window.trellane?.tabStripWindowDrag(phase);

  function end(event: PointerEvent) {
    // A release is followed by a lost capture, which also calls this. The gesture is cleared by
    // then, so "end" is sent once.
    if (gesture.current?.pointerId !== event.pointerId) return;
    gesture.current = undefined;
    if (event.type === 'pointerup' && moved.current) send('move');
    send('end');
  }

  return {
    /** A double click that completes a drag does not count. */
    acceptsDoubleClick: (event: MouseEvent) => !suppressDoubleClick.current && !isControl(event),
    handlers: {
      onPointerDown(event: PointerEvent) {
        if (!window.trellane?.tabStripWindowDrag) return;
        if (!event.isPrimary || event.pointerType !== 'mouse' || event.button !== 0) return;
        if (isControl(event)) return;
        gesture.current = { pointerId: event.pointerId, x: event.screenX, y: event.screenY };
        moved.current = false;
        event.currentTarget.setPointerCapture(event.pointerId);
        send('begin');
      },
      onPointerMove(event: PointerEvent) {
        const start = gesture.current;
        if (start?.pointerId !== event.pointerId || !(event.buttons & 1)) return;
        const distance = Math.hypot(event.screenX - start.x, event.screenY - start.y);
        // Moving 3 right and 4 down makes 5 and starts the drag; 2 and 2 makes about 2.8 and does
        // not. Once started, even a return to the start is sent.
        if (!moved.current && distance < DRAG_THRESHOLD) return;
        moved.current = true;
        suppressDoubleClick.current = true;
        send('move');
      },
      onPointerUp: end,
      onPointerCancel: end,
      onLostPointerCapture: end,
      onClickCapture(event: MouseEvent) {
        // The click that ends a drag leaves the flag set; a fresh first click without movement
        // clears it.
        if (event.detail === 1 && !moved.current) suppressDoubleClick.current = false;
      },
    },
  };
}
