import { type SkillPackage, skillPackage } from './skill-package.ts';

/** The skill that an agent has written into a reply: as the whole reply, or in its first block. */
export function draftedPackage(reply: string): SkillPackage | undefined {
  const whole = read(reply);
  const opening = /```(?:json)?\s*/.exec(reply);
  if (whole || !opening) return whole;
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
