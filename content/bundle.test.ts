import { createHash } from 'node:crypto';
import { fileURLToPath } from 'node:url';
import { build } from 'vite';
import { describe, expect, test } from 'vitest';
import { bundle, skillMessage } from './index.ts';

const digest = (text: string) => createHash('sha256').update(text, 'utf8').digest('hex');

describe('the runtime content', () => {
  test('carries every document with its own digest, and once more among the installed files', () => {
    const installed = new Map(bundle.files.map((file) => [file.path, file]));
    expect(installed.size).toBe(bundle.files.length);
    expect(bundle.files[0]).toEqual(bundle.entrypoint);
    for (const { path, text, sha256 } of bundle.files) expect(sha256, path).toBe(digest(text));

    const documents = [
      ...bundle.skills,
      ...bundle.hostingProviders,
      ...bundle.library,
      ...bundle.agents,
      ...bundle.connectors,
    ].map(({ path, instructions: text, sha256 }) => ({ path, text, sha256 }));
    const template = bundle.template.files.map((file) => ({
      ...file,
      path: `${bundle.template.root}/${file.path}`,
    }));
    for (const document of [...documents, ...template])
      expect(installed.get(document.path)).toEqual(document);
  });

  test('holds the whole catalogue under the ids that the rest of the program names', () => {
    const { skills, hostingProviders, references, template, library, agents, connectors } = bundle;
    expect(
      [skills, hostingProviders, references, template.files, library, agents, connectors].map(
        (list) => list.length,
      ),
    ).toEqual([29, 5, 161, 36, 18, 6, 1]);
    const ids = [...skills, ...hostingProviders, ...library, ...agents, ...connectors].map(
      ({ id, path }) => {
        expect(path).toContain(`/${id}/`);
        return id;
      },
    );
    expect(new Set(ids).size).toBe(ids.length);
    expect(Object.keys(bundle.messages)).toEqual([...skills, ...library].map(({ id }) => id));
  });

  test('names the template by the compact JSON of its files, which the cloud compares', () => {
    const { files, sha256 } = bundle.template;
    expect(Object.keys(files[0] ?? {})).toEqual(['path', 'text', 'sha256']);
    expect(sha256).toBe(digest(JSON.stringify(files)));
  });
});

describe('skill messages', () => {
  test.each([
    ['brightfen-git', { resume: true, recommend: true }, /^I’ll check your GitHub connection/],
    ['brightfen-onboarding', { resume: true }, /^I’ll read the checks already completed/],
    ['brightfen-website-ci-cd', { recommend: true }, /then recommend one of the four workflows/],
    [
      'brightfen-website-ci-cd',
      { workflow: 'staging' },
      /environment the “Staging, then production” workflow needs/,
    ],
  ] as const)('%s with %o', (skill, options, sentence) => {
    expect(skillMessage(skill, options)).toMatch(sentence);
  });

  test('reach a page without the documents', async () => {
    const entry = fileURLToPath(new URL('./index.ts', import.meta.url));
    const built = await build({
      configFile: fileURLToPath(new URL('../vitest.config.ts', import.meta.url)),
      logLevel: 'silent',
      plugins: [
        {
          name: 'page',
          resolveId: (id) => (id === 'page' ? id : undefined),
          load: (id) =>
            id === 'page'
              ? `import { skillMessage } from ${JSON.stringify(entry)}; document.title = skillMessage('brightfen-git');`
              : undefined,
        },
      ],
      build: { write: false, rolldownOptions: { input: 'page' } },
    });
    const code = JSON.stringify(built);
    expect(code).toContain('I’ll check your GitHub connection');
    expect(code.length).toBeLessThan(50_000);
  });
});
