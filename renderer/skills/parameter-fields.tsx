import { useId, useState } from 'react';
import type { SkillParameters } from '../../shared/cloud/index.ts';
import { Button, Label, Switch, TextField } from '../kit/index.ts';
import { useT } from '../language/index.ts';

type Parameter = SkillParameters[string];

type ParameterFieldsProps = {
  defaults: SkillParameters;
  overrides: SkillParameters;
  onChange: (overrides: SkillParameters) => void;
};

/** One field for each of a skill's parameters, with the website's own value or the skill's. */
export function ParameterFields({ defaults, overrides, onChange }: ParameterFieldsProps) {
  const t = useT();
  return Object.entries(defaults).map(([name, standard]) => (
    <div key={name} className="flex flex-col gap-1">
      <ParameterField
        name={name}
        standard={standard}
        value={overrides[name] ?? standard}
        onChange={(value) => onChange({ ...overrides, [name]: value })}
      />
      <Button
        variant="link"
        size="sm"
        className="h-auto self-start p-0"
        onClick={() => {
          const { [name]: _, ...others } = overrides;
          onChange(others);
        }}
      >
        {t('actions.SkillPageReset')} {name} {t('actions.SkillPageToDefault')}
        {String(standard)})
      </Button>
    </div>
  ));
}

type ParameterFieldProps = {
  name: string;
  standard: Parameter;
  value: Parameter;
  onChange: (value: Parameter) => void;
};

function ParameterField({ name, standard, value, onChange }: ParameterFieldProps) {
  const id = useId();
  if (typeof standard === 'boolean')
    return (
      <div className="flex items-center gap-2">
        <Switch id={id} checked={value === true} onCheckedChange={onChange} />
        <Label htmlFor={id}>{name}</Label>
      </div>
    );
  if (typeof standard === 'number')
    return <NumberField name={name} value={value} onChange={onChange} />;
  return (
    <TextField
      label={name}
      value={String(value ?? '')}
      onChange={({ target }) => onChange(target.value)}
    />
  );
}

function NumberField({ name, value, onChange }: Omit<ParameterFieldProps, 'standard'>) {
  const [typed, setTyped] = useState(String(value));
  return (
    <TextField
      label={name}
      type="number"
      // A minus sign alone is no number yet, and has to stay until the next key.
      value={Number(typed) === value ? typed : String(value)}
      onChange={({ target }) => {
        setTyped(target.value);
        onChange(Number(target.value));
      }}
    />
  );
}
