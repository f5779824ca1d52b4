/*
 * Exercises the lookups on the real bundle: the heading each text gets, the refusal of missing
 * texts, and the contents and links of authoring packages. The link cases swap one file in a copy
 * of the bundle and build fresh lookups from it.
 */
import { describe, expect, test } from 'vitest';
import { bundle } from '../../../content/index.ts';
import { hashOf } from '../../../shared/hash.ts';
import { contentLookups } from './lookups.ts';

const lookups = contentLookups(bundle);
const REFERENCE_FAILED = 'Brightfen procedure reference integrity check failed';
/**
 * Takes the path from the first line of each file; one without that heading gives undefined and
 * fails the comparison.
 */
const paths = (files: string[]) => files.map((file) => /^Procedure file (.+):\n/.exec(file)?.[1]);

describe('content lookups', () => {
  test('head a text with what it is', () => {
    expect(lookups.systemProcedure('brightfen-upgrade')).toMatch(
      /^System skill brightfen-upgrade@1\.2\.0 \(system-skills\/brightfen-upgrade\/upgrade\.md\):\n---\n/,
    );
    expect(lookups.systemAgent('agent-actions-executor')).toMatch(
      /^System agent agent-actions-executor@1\.0\.0:\n---\n/,
    );
    expect(lookups.systemReference('brightfen.md')).toBe(bundle.entrypoint.text);
  });

  test('treat a missing text like a changed one, but a missing connector as none', () => {
    expect(() => lookups.systemProcedure('brightfen-content-brief')).toThrow(
      'Brightfen system skill integrity check failed',
    );
    // Paths are compared as exact strings and never normalised, so even "./brightfen.md" finds
    // nothing.
    for (const path of ['./brightfen.md', '/brightfen.md', '.brightfen/brightfen.md'])
      expect(() => lookups.systemReference(path)).toThrow(REFERENCE_FAILED);
    expect(lookups.connectorPackage('figma')?.title).toBe('Figma');
    expect(lookups.connectorPackage('unheard-of')).toBeUndefined();
  });

  test('put an authoring package together in path order', () => {
    const agent = paths(lookups.authoringReferences('agent'));
    expect(agent.slice(0, 3)).toEqual([
      'agents/agent-seo-basics/agent.md',
      'agents/agent-update-wordpress/agent.md',
      'agents/instance-template.json',
    ]);
    expect(agent.at(-1)).toBe('system-skills/brightfen-skill-creator/standards/anatomy.md');
    // Four further files of the scheduler's folder plus the shared anatomy standard; SKILL.md is
    // checked for links but not returned here.
    expect(paths(lookups.authoringReferences('schedule'))).toHaveLength(5);
    expect(lookups.systemAuthoringProcedure('skill')).toMatch(
      /^System skill brightfen-skill-creator@/,
    );
    // A plain property lookup would find "constructor" on the prototype; the check for own keys
    // refuses it.
    for (const kind of ['constructor', ''])
      expect(() => lookups.authoringReferences(kind)).toThrow(
        'Unknown Brightfen authoring procedure',
      );
  });

  // Targets resolve from the document's folder: "../../brightfen.md" arrives at "brightfen.md",
  // while one more step up gives "../brightfen.md", which is no installed path. Targets with a
  // scheme or just a fragment are skipped.
  test.each([
    ['https://example.com/a', true],
    ['#steps', true],
    ['../../brightfen.md#agents', true],
    ['../brightfen-skill-creator/standards/anatomy.md', true],
    ['missing.md', false],
    ['../../../brightfen.md', false],
    ['/brightfen.md', false],
  ])('check the links of an authoring package: %s', (target, accepted) => {
    const path = 'system-skills/brightfen-scheduler/SKILL.md';
    const text = `[link](${target})`;
    // The new text gets a matching digest, so a refusal can come from the link alone.
    const files = bundle.files.map((file) =>
      file.path === path ? { path, text, sha256: hashOf(text) } : file,
    );
    const read = () => contentLookups({ ...bundle, files }).authoringReferences('schedule');
    if (accepted) expect(read()).toHaveLength(5);
    else expect(read).toThrow(REFERENCE_FAILED);
  });
});
