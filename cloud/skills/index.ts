export { installSkill, updateInstalledSkills } from './catalog.ts';
export { readFiles, readParameters, type SkillContent } from './content.ts';
export { connectSource, sourceOf, syncOwnSources, syncSource } from './github-source.ts';
export { changeSkills } from './packages.ts';
export {
  currentSkills,
  inspectSkills,
  sitesOf,
  skillForSite,
  skillOf,
  skillPage,
  skillRecord,
  visibleSkillNames,
  visibleSkills,
} from './records.ts';
export { saveSkillFiles } from './saved-files.ts';
export { skillSource } from './source.ts';
export { configureSkill, enableSkill } from './uses.ts';
export { authorOf, createSkill, newVersion } from './versions.ts';
