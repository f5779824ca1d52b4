import { type CSSProperties, type KeyboardEvent, type PointerEvent, useRef } from 'react';
import { classes } from '../../kit/index.ts';
import { type Axis, clamp } from '../layout/index.ts';

type ResizeHandleProps = {
  label: string;
  /** Horizontal: between areas that stand side by side. */
  axis: Axis;
  value: number;
  least: number;
  most: number;
  /** How far the value goes with one pixel; negative where the handle stands on the area's near edge. */
  scale?: number;
  onChange: (value: number) => void;
  className?: string;
  style?: CSSProperties;
};

/** Changes a size by dragging, or by the arrow keys, Home and End. */
export function ResizeHandle({
  label,
  axis,
  value,
  least,
  most,
  scale = 1,
  onChange,
  className,
  style,
}: ResizeHandleProps) {
  const press = useRef<{ at: number; value: number }>(undefined);
  const coordinate = (event: PointerEvent) =>
    axis === 'horizontal' ? event.clientX : event.clientY;
  const change = (next: number) => onChange(clamp(next, least, most));
  const release = () => {
    press.current = undefined;
  };

  function onKeyDown(event: KeyboardEvent) {
    const next = valueByKey(event.key);
    if (next === undefined) return;
    event.preventDefault();
    change(next);
  }

  function valueByKey(key: string) {
    const step = most <= 1 ? 0.05 : 20;
    const [lower, higher] =
      axis === 'horizontal' ? ['ArrowLeft', 'ArrowRight'] : ['ArrowUp', 'ArrowDown'];
    if (key === lower) return value - step;
    if (key === higher) return value + step;
    if (key === 'Home') return least;
    if (key === 'End') return most;
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule of the page cannot be moved
    <div
      role="separator"
      tabIndex={0}
      aria-label={label}
      aria-orientation={axis === 'horizontal' ? 'vertical' : 'horizontal'}
      aria-valuenow={Number(value.toFixed(2))}
      aria-valuemin={least}
      aria-valuemax={most}
      className={classes('resize-handle', className)}
      style={style}
      onPointerDown={(event) => {
        if (event.button !== 0 || event.buttons !== 1) return;
        event.preventDefault();
        event.currentTarget.setPointerCapture(event.pointerId);
        press.current = { at: coordinate(event), value };
      }}
      onPointerMove={(event) => {
        if (!press.current) return;
        change(press.current.value + (coordinate(event) - press.current.at) * scale);
      }}
      onPointerUp={release}
      onPointerCancel={release}
      onLostPointerCapture={release}
      onKeyDown={onKeyDown}
    />
  );
}
