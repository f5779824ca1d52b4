import { catalogs } from '../../locales/index.ts';

/** What is made of the texts of all languages: made anew when one more is here. */
export function ofAllTexts<Value>(make: () => Value): () => Value {
  let made: { value: Value; languages: number } | undefined;
  return () => {
    const languages = Object.keys(catalogs).length;
    if (made?.languages !== languages) made = { value: make(), languages };
    return made.value;
  };
}
