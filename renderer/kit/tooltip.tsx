import { Tooltip as Primitive } from 'radix-ui';
import type { ComponentProps } from 'react';
import { part } from './part.ts';

export const TooltipProvider = Primitive.Provider;
export const Tooltip = Primitive.Root;

/** The hint opens under the pointer or for the keyboard, not when a closing dialog hands the focus back. */
export function TooltipTrigger({ onFocus, ...props }: ComponentProps<typeof Primitive.Trigger>) {
  return (
    <Primitive.Trigger
      onFocus={(event) => {
        onFocus?.(event);
        if (!event.currentTarget.matches(':focus-visible')) event.preventDefault();
      }}
      {...props}
    />
  );
}

export function TooltipContent({
  className,
  sideOffset = 4,
  ...props
}: ComponentProps<typeof Primitive.Content>) {
  return (
    <Primitive.Portal>
      <Primitive.Content
        {...part('tooltip-content', className)}
        sideOffset={sideOffset}
        collisionPadding={8}
        {...props}
      />
    </Primitive.Portal>
  );
}
