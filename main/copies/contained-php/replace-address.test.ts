import { execFileSync, spawnSync } from 'node:child_process';
import { expect, test } from 'vitest';
import program from './replace-address.php?raw';
import { movedAddresses } from './replace-address.ts';

const MOVE = `${program.replace('<?php', '')}
foreach (json_decode(stream_get_contents(STDIN)) as $value)
  $moved[] = trellane_moved($value, json_decode($argv[1], true));
echo json_encode($moved);`;

const live = 'https://bakery.example';
const local = 'http://bakery.local';
const serialised = (text: string) => `a:1:{s:3:"url";s:${Buffer.byteLength(text)}:"${text}";}`;
/** As PHP writes JSON. */
const json = (value: unknown) => JSON.stringify(value).replaceAll('/', '\\/');

test.skipIf(spawnSync('php', ['-v']).status !== 0)(
  'an address is another one wherever a website’s database names it, and every value stays whole',
  () => {
    const places = [
      (address: string) => `<a href="${address}/menu">é</a> <a href='${address}'>`,
      (address: string) => serialised(`é ${address}/menu`),
      (address: string) => json({ page: `${address}/menu`, title: 'é' }),
      (address: string) => json({ settings: serialised(`é "${address}/menu"`), more: address }),
      (address: string) => serialised(json({ url: address })),
      (address: string) => serialised(serialised(address)),
      (address: string) => `s:3:"${address}`,
    ];
    const others = ['ann@bakery.example', serialised('//other.example'), 's:99:\\"a\\";'];
    const former = places.flatMap((put) => [live, 'http://bakery.example'].map(put));
    const moved = execFileSync(
      'php',
      ['-r', MOVE, '--', JSON.stringify(movedAddresses(live, local))],
      {
        encoding: 'utf8',
        input: JSON.stringify([
          ...former,
          ...places.map((put) => put('//bakery.example')),
          ...others,
        ]),
      },
    );
    expect(JSON.parse(moved)).toEqual([
      ...places.flatMap((put) => [put(local), put(local)]),
      ...places.map((put) => put('//bakery.local')),
      ...others,
    ]);
  },
);
