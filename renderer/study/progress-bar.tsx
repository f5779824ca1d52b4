/**
 * Draws a labelled native progress bar, filled to `value` out of `max`.
 */
interface ProgressBarProps {
  label: string;
  value: number;
  max: number;
}

export const ProgressBar = ({ label, value, max }: ProgressBarProps) => (
  <progress aria-label={label} value={value} max={max} className="study-progress" />
);
