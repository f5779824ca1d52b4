import type { ComponentProps } from 'react';
import { keyboardScroller } from './keyboard-scroller.ts';

/** A text as it was written, which may be longer than its place: it is scrolled by keyboard, too. */
export const LongText = (props: ComponentProps<'pre'>) => <pre ref={keyboardScroller} {...props} />;
