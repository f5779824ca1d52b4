import { type ReactNode, useLayoutEffect, useRef } from 'react';

type TaskPartsProps = { beginsWith: 'discussion' | 'order'; children: ReactNode };

/**
 * The parts of an Action's page, of which that comes first which matters now. When another one does, whoever reads or
 * writes further down has it still before them.
 */
export function TaskParts({ beginsWith, children }: TaskPartsProps) {
  const page = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const parts = page.current;
    if (!parts) return;
    const view = parts.closest('.page-scroller');
    const used = view && partInUse(parts, view);
    const before = used?.getBoundingClientRect().top ?? 0;
    parts.dataset.beginsWith = beginsWith;
    if (used) view.scrollTop += used.getBoundingClientRect().top - before;
  }, [beginsWith]);
  return (
    <div ref={page} className="task-page">
      {children}
    </div>
  );
}

/** In which the person writes, or else the one that the view begins with. */
function partInUse(parts: Element, view: Element): Element | undefined {
  const field = document.activeElement;
  const { top } = view.getBoundingClientRect();
  const topOf = (part: Element) => part.getBoundingClientRect().top;
  return field instanceof HTMLTextAreaElement && parts.contains(field)
    ? [...parts.children].find((part) => part.contains(field))
    : [...parts.children]
        .filter((part) => topOf(part) <= top)
        .sort((one, other) => topOf(one) - topOf(other))
        .at(-1);
}
