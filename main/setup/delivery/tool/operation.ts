import { z } from 'zod';
import type { JsonObject } from '../../../../shared/parsed.ts';
import type { SetupCall } from './setup-call.ts';

/** One thing that the agent of a setup can do. */
export interface Operation {
  /** What the person reads while it is done. */
  label: string;
  input: z.ZodObject;
  run(call: SetupCall, args: JsonObject): Promise<unknown>;
}

export function operation<Fields extends z.ZodRawShape>(
  label: string,
  fields: Fields,
  run: (call: SetupCall, args: z.output<z.ZodObject<Fields>>) => Promise<unknown>,
): Operation {
  return { label, input: z.strictObject(fields), run: run as Operation['run'] };
}

type Operations = Readonly<Record<string, Operation>>;

/** All operations as the one flat object that both AI tools understand; what each of them takes stands in words. */
export function providerInputSchema(operations: Operations) {
  const signatures = Object.entries(operations).map(
    ([name, { input }]) => `${name}(${Object.entries(input.shape).map(signed).join(', ')})`,
  );
  const fields = z.object(
    Object.assign({}, ...Object.values(operations).map(({ input }) => input.shape)),
  );
  const { properties } = z.toJSONSchema(fields, { io: 'input' });
  return {
    type: 'object',
    properties: {
      operation: {
        type: 'string',
        enum: Object.keys(operations),
        description: `Arguments by operation. A question mark marks an optional field. ${signatures.join('; ')}`,
      },
      ...properties,
    },
    required: ['operation'],
    additionalProperties: false,
  };
}

const signed = ([name, field]: [string, z.core.$ZodType]) =>
  field instanceof z.ZodOptional ? `${name}?` : name;
