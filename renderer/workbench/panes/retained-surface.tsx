import { type CSSProperties, type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';

/** Draws its content in place, or inside the target, and keeps its state when that changes. */
export function RetainedSurface({
  target,
  style,
  children,
}: {
  target: HTMLElement | undefined;
  /** Of the place; the content has no box around it. */
  style?: CSSProperties;
  children: ReactNode;
}) {
  const place = useRef<HTMLDivElement>(null);
  const [container] = useState(() => {
    const element = document.createElement('div');
    element.style.display = 'contents';
    return element;
  });

  useLayoutEffect(() => {
    const parent = target ?? place.current;
    if (parent) moveInto(parent, container);
  }, [target, container]);
  useLayoutEffect(() => () => container.remove(), [container]);

  return (
    <div ref={place} style={{ ...style, display: 'contents' }}>
      {createPortal(children, container)}
    </div>
  );
}

type MovableParent = HTMLElement & { moveBefore?: (node: Node, child: Node | null) => void };

/** Moves without a reload of frames or a loss of scroll positions where the browser can. */
function moveInto(parent: MovableParent, container: HTMLElement) {
  if (container.parentNode === parent) return;
  if (!container.isConnected || !parent.isConnected || !parent.moveBefore) {
    parent.append(container);
    return;
  }
  const selection = document.getSelection();
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection ?? {};
  const selected = Boolean(anchorNode && container.contains(anchorNode));
  parent.moveBefore(container, null);
  if (selected && anchorNode && focusNode)
    selection?.setBaseAndExtent(anchorNode, anchorOffset ?? 0, focusNode, focusOffset ?? 0);
}
