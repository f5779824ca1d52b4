import type { CSSProperties } from 'react';

/**
 * The place among the panes at which the Tab key and a screen reader come to an element: each pane's
 * bar, then what it shows. The document cannot say so, since surfaces never change their place in it.
 */
export const tabOrder = (place: number) => ({ '--tab-order': place }) as CSSProperties;
