export const median = (values: readonly number[]) =>
  values.toSorted((one, other) => one - other)[Math.floor(values.length / 2)] ?? 0;

/** How long one turn of it took, in milliseconds. */
type Measured = (turn: number) => number | Promise<number>;

/** How many times as long as the other it usually takes. In turns, so that whatever else the computer does slows both. */
export async function ratioOf(one: Measured, other: Measured, turns: number) {
  const ratios: number[] = [];
  for (let turn = 0; turn < turns; turn++) ratios.push((await one(turn)) / (await other(turn)));
  return median(ratios);
}

/** How long the work takes, in milliseconds. */
export async function timed(work: () => Promise<unknown>) {
  const start = performance.now();
  await work();
  return performance.now() - start;
}
