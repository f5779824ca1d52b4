import { type SkillPackage, skillPackage } from './skill-package.ts';

/** The skill that an agent has written into a reply: in its first block, or as the whole reply. */
export function draftedPackage(reply: string): SkillPackage | undefined {
  const opening = /```(?:json)?\s*/.exec(reply);
  if (!opening) return read(reply);
  const inside = reply.slice(opening.index + opening[0].length);
  const [first = ''] = inside.split('```');
  // Its instructions may hold a block of their own, whose fences stand inside a line of the JSON.
  return read(first) ?? read(inside.slice(0, Math.max(0, inside.lastIndexOf('\n```'))));
}

function read(text: string): SkillPackage | undefined {
  try {
    return skillPackage.safeParse(JSON.parse(text)).data;
  } catch {
    return undefined;
  }
}
