import { type ComponentProps, createContext, useContext, useId } from 'react';

const ItemId = createContext<string | undefined>(undefined);

/** An item of a list; that of a task names its box. */
export function ListItem(props: ComponentProps<'li'>) {
  const id = useId();
  if (props.className !== 'task-list-item') return <li {...props} />;
  return (
    <ItemId value={id}>
      <li {...props} id={id} />
    </ItemId>
  );
}

export const TaskBox = (props: ComponentProps<'input'>) => (
  <input {...props} aria-labelledby={useContext(ItemId)} />
);
