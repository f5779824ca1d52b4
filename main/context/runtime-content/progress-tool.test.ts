/*
 * Tests the progress tool through its `call` method, with an array that collects reported steps
 * and an abort signal standing for the run. Repeats, the limit and bad input produce return
 * values, whereas an ended run or a wrong tool name rejects.
 */
import { describe, expect, test } from 'vitest';
import { chatProgressTools, type ProgressStep } from './progress-tool.ts';

/**
 * Each test needs its own instance, because the last note and the count live inside it.
 */
function started() {
  const steps: ProgressStep[] = [];
  const run = new AbortController();
  const tool = chatProgressTools((step) => steps.push(step), run.signal);
  const note = (message: string, kind = 'working') =>
    tool.call('trellane_report_progress', { kind, message });
  return { steps, run, tool, note };
}

describe('the progress tool', () => {
  test('shows a note once until another one comes between', async () => {
    const { steps, note } = started();
    await note('Checking the plugins');
    // The message is trimmed before it is compared, so this counts as the same note and adds no
    // step.
    expect(await note(' Checking the plugins\n')).toEqual({ shown: true });
    await note('Checking the plugins', 'finding');
    // Just the latest note is remembered, and the finding has replaced it, so the first text is
    // shown again.
    await note('Checking the plugins');
    expect(steps.map(({ progress }) => progress.kind)).toEqual(['working', 'finding', 'working']);
    expect(steps[0]).toMatchObject({ name: 'Assistant update', state: 'complete' });
  });

  test('takes 128 notes, and still the repeat of the last', async () => {
    const { steps, note } = started();
    for (let count = 1; count <= 128; count++) await note(`Page ${count}`);
    // A repeat is recognised before the limit is tested, so it still succeeds at 128 notes; a new
    // text does not.
    expect(await note('Page 128')).toEqual({ shown: true });
    expect(await note('Page 129')).toEqual({
      error: 'Keep further updates in the final response.',
    });
    expect(steps).toHaveLength(128);
  });

  // Trimming comes first: two spaces become an empty message, but a line break between words stays
  // and is refused.
  test.each([
    ['only spaces', { kind: 'working', message: '  ' }],
    ['a line break inside', { kind: 'working', message: 'One\ntwo' }],
    ['241 characters', { kind: 'working', message: 'x'.repeat(241) }],
    ['another kind', { kind: 'done', message: 'Done' }],
    ['a further field', { kind: 'working', message: 'Half way', percent: 50 }],
  ])('refuses %s', async (_, args) => {
    const { steps, tool } = started();
    expect(await tool.call('trellane_report_progress', args)).toEqual({
      error: expect.stringContaining('one line with 1 to 240 characters'),
    });
    expect(steps).toEqual([]);
  });

  test('ends with its run, and shows nothing where nobody looks', async () => {
    const { steps, run, note } = started();
    run.abort(new Error('Stopped'));
    await expect(note('Too late')).rejects.toThrow('Stopped');
    expect(steps).toEqual([]);
    // Without a receiver a valid note is answered with false, and neither the count nor the last
    // note changes.
    const unseen = chatProgressTools(undefined, new AbortController().signal);
    const args = { kind: 'working', message: 'Anyone?' };
    expect(await unseen.call('trellane_report_progress', args)).toEqual({ shown: false });
    await expect(unseen.call('other', args)).rejects.toThrow('Unknown progress tool.');
  });
});
