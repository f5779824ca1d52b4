import { Tooltip as Primitive } from 'radix-ui';
import type { ComponentProps } from 'react';
import { part } from './part.ts';

export const TooltipProvider = Primitive.Provider;
export const Tooltip = Primitive.Root;
export const TooltipTrigger = Primitive.Trigger;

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
