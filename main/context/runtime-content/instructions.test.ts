/*
 * Checks which texts each run mode receives and when composition fails. One composer built from
 * the real bundle serves the tests, and a small parser reduces each composed text to the ids in
 * its header lines. The failure test builds further composers from altered copies, so the shared
 * one stays valid as the standard to compare with.
 */
import { describe, expect, test } from 'vitest';
import { bundle } from '../../../content/index.ts';
import { instructionComposer, nativeRuntimeMode, progressInstructions } from './instructions.ts';

const compose = instructionComposer(bundle);

/** The header lines of the composed documents, in order. */
const headers = (instructions: string) =>
  [
    ...instructions.matchAll(
      /^(?:System skill|Procedure file|Hosting provider guide) (\S+?)(?:@|:$)/gm,
    ),
  ].map(([, id]) => id?.replace(/^brightfen-/, ''));

describe('the instructions of a mode', () => {
  // The composer filters the skill list without sorting it, so reordering the bundle breaks these
  // rows. In the rows for siteground and godaddy the last id comes from the hosting guide whose id
  // equals the mode.
  test.each([
    [
      'conversation',
      'git health-check add-website native-chat general skill-selection task-prepare discover-websites discovery migrate-website domain-access',
    ],
    ['project', 'health-check website-ci-cd project skill-selection task-prepare'],
    ['task-discussion', 'task-discussion native-chat task-prepare'],
    ['clone-website', 'git clone-website-to-local native-chat project'],
    ['study', 'add-website study'],
    ['context-upgrade', 'upgrade'],
    ['add-website', 'git health-check add-website migrate-website domain-access'],
    ['siteground', 'setup-browser-bridge siteground'],
    ['godaddy', 'setup-browser-bridge godaddy'],
    ['browser-setup', 'setup-browser-bridge'],
  ])('%s holds its documents in catalogue order', (mode, documents) => {
    const instructions = compose(mode);
    expect(headers(instructions)).toEqual(documents.split(' '));
    expect(instructions.startsWith(bundle.entrypoint.text)).toBe(true);
    expect(instructions).toContain(
      `\n\nSystem skill registry v2.24.0. Use the system-skills table above; selected procedure versions follow.\n\nCurrent operation: ${mode}.\n\n`,
    );
    // The progress rules must be absent in the restricted modes, such as siteground, and in
    // project, which is native but has no progress tool.
    expect(instructions.includes(progressInstructions)).toBe(
      nativeRuntimeMode(mode) && mode !== 'project',
    );
  });

  test('skill-authoring adds every further file of the creator, in path order', () => {
    const [skill, ...files] = headers(compose('skill-authoring'));
    expect(skill).toBe('skill-creator');
    // The count is fixed, so a file added to or removed from the creator's folder has to be
    // reflected here.
    expect(files).toHaveLength(9);
    expect(files).toEqual([...files].sort());
  });

  test('is that of a conversation when none is named, and refuses words that are no mode', () => {
    expect(compose()).toBe(compose('conversation'));
    // An empty string is not replaced by the default, which applies to undefined alone; it matches
    // no skill and is refused like any unknown word.
    for (const word of ['', 'adm-tools', 'manual', 'everything'])
      expect(() => compose(word)).toThrow('Unknown Brightfen runtime mode');
  });

  test('fails as a whole when one of its texts was changed, and only then', () => {
    const changed = (path: string) => {
      // Appends one space and keeps the old digest, so the text no longer matches it. The entry
      // document has its words in `text`, skills and guides in `instructions`.
      const spoil = <Item extends { path: string }>(item: Item): Item => {
        if (item.path !== path) return item;
        const field = 'text' in item ? 'text' : 'instructions';
        return { ...item, [field]: `${item[field as keyof Item]} ` };
      };
      return instructionComposer({
        ...bundle,
        entrypoint: spoil(bundle.entrypoint),
        skills: bundle.skills.map(spoil),
        hostingProviders: bundle.hostingProviders.map(spoil),
      });
    };
    const entry = changed('brightfen.md');
    expect(() => entry('study')).toThrow('Brightfen core integrity check failed');
    // The mode is looked up before the entry document is hashed, so an unknown mode is reported
    // even when that document was changed.
    expect(() => entry('no mode')).toThrow('Unknown Brightfen runtime mode');
    const study = changed('system-skills/brightfen-study/SKILL.md');
    expect(() => study('study')).toThrow('Brightfen system skill integrity check failed');
    // Only the texts a mode selects are hashed, so a changed study skill leaves a conversation as
    // it was.
    expect(study('conversation')).toBe(compose('conversation'));
    const guide = changed('system-skills/brightfen-add-hosting/providers/siteground/siteground.md');
    expect(() => guide('siteground')).toThrow('Brightfen hosting provider integrity check failed');
    expect(guide('godaddy')).toBe(compose('godaddy'));
  });
});
