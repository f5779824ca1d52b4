export { SkillLibrary } from './library.tsx';
export { SaveAsSkill } from './save-as-skill.tsx';
export { SkillPage } from './skill-page.tsx';
export { SkillsExplorer } from './skills-explorer.tsx';
