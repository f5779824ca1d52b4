type ClassName = string | undefined | false;

/** Joins class names; screens' utility classes win over the kit's by their layer, not by their place. */
export const classes = (...names: ClassName[]) => names.filter(Boolean).join(' ');

/** How every part marks its element: the slot name for the stylesheets, and the class its look hangs on. */
export const part = (slot: string, className?: string) => ({
  'data-slot': slot,
  className: classes(`kit-${slot}`, className),
});
