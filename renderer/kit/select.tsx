import { Check, ChevronDown } from 'lucide-react';
import { Select as Primitive } from 'radix-ui';
import { type ComponentProps, type ReactNode, useId } from 'react';
import { Label } from './fields.tsx';
import { areaOf, useOpener, WithOpener } from './floating.tsx';
import { part } from './part.ts';

export const Select = (props: ComponentProps<typeof Primitive.Root>) => (
  <WithOpener>
    <Primitive.Root {...props} />
  </WithOpener>
);
export const SelectGroup = Primitive.Group;

export function SelectValue(props: ComponentProps<typeof Primitive.Value>) {
  return <Primitive.Value data-slot="select-value" {...props} />;
}

export function SelectTrigger({
  size = 'default',
  className,
  children,
  ...props
}: ComponentProps<typeof Primitive.Trigger> & { size?: 'default' | 'sm' }) {
  const [, setOpener] = useOpener();
  return (
    <Primitive.Trigger
      ref={setOpener}
      {...part('select-trigger', className)}
      data-size={size}
      {...props}
    >
      {children}
      <Primitive.Icon asChild>
        <ChevronDown />
      </Primitive.Icon>
    </Primitive.Trigger>
  );
}

export function SelectContent({
  position = 'popper',
  align = 'start',
  className,
  children,
  ...props
}: ComponentProps<typeof Primitive.Content>) {
  const [opener] = useOpener();
  return (
    <Primitive.Portal container={areaOf(opener)}>
      <div className="contents">
        {/* The page behind an open list is out of reach. */}
        <div className="kit-select-cover" />
        <Primitive.Content
          {...part('select-content', className)}
          position={position}
          align={align}
          sideOffset={4}
          collisionPadding={8}
          {...props}
        >
          <Primitive.Viewport>{children}</Primitive.Viewport>
        </Primitive.Content>
      </div>
    </Primitive.Portal>
  );
}

export function SelectLabel({ className, ...props }: ComponentProps<typeof Primitive.Label>) {
  return <Primitive.Label {...part('select-label', className)} {...props} />;
}

export function SelectItem({
  className,
  children,
  ...props
}: ComponentProps<typeof Primitive.Item>) {
  return (
    <Primitive.Item {...part('select-item', className)} {...props}>
      <Primitive.ItemText>{children}</Primitive.ItemText>
      <span {...part('select-item-indicator')}>
        <Primitive.ItemIndicator>
          <Check />
        </Primitive.ItemIndicator>
      </span>
    </Primitive.Item>
  );
}

type SelectOption = {
  value: string;
  label: string;
  group?: string;
  /** It can be the present value, and not be chosen. */
  disabled?: boolean;
};

type SelectFieldProps = {
  label: ReactNode;
  /** Says what to do while nothing is chosen. */
  placeholder?: string;
  options: readonly SelectOption[];
  name?: string;
  required?: boolean;
  disabled?: boolean;
  defaultValue?: string;
  value?: string;
  onValueChange?: (value: string) => void;
};

/** A labelled select; without a value of its own it starts at the first option. */
export function SelectField({
  label,
  placeholder,
  options,
  defaultValue,
  value,
  ...selectProps
}: SelectFieldProps) {
  const id = useId();
  const choice =
    value === undefined ? { defaultValue: defaultValue || options[0]?.value } : { value };
  return (
    <div className="form-field">
      <Label htmlFor={id}>{label}</Label>
      <Select {...selectProps} {...choice}>
        <SelectTrigger id={id}>
          <SelectValue placeholder={placeholder} />
        </SelectTrigger>
        <SelectContent>
          {optionGroups(options).map(([group, members]) => (
            <SelectGroup key={group}>
              {group && <SelectLabel>{group}</SelectLabel>}
              {members.map((option) => (
                <SelectItem key={option.value} value={option.value} disabled={option.disabled}>
                  {option.label}
                </SelectItem>
              ))}
            </SelectGroup>
          ))}
        </SelectContent>
      </Select>
    </div>
  );
}

/** The options by group, groups in the order in which they first occur; '' holds those without one. */
export function optionGroups(options: readonly SelectOption[]) {
  const groups = new Map<string, SelectOption[]>();
  for (const option of options) {
    const members = groups.get(option.group ?? '') ?? [];
    groups.set(option.group ?? '', [...members, option]);
  }
  return [...groups];
}
