/** Returns the names of the typed fields that differ from what is stored. Returns all if `stored` is null. */
export function changedNames<Fields extends object>(
  typed: Partial<Fields>,
  stored: Partial<Fields> | null,
): (keyof Fields)[] {
  return namesOf(typed).filter((name) => !stored || !isSame(typed[name], stored[name]));
}

/**
 * Compares lists and objects by content. The order of keys counts: `{ a: 1, b: 2 }` differs from
 * `{ b: 2, a: 1 }`.
 */
export function isSame(one: unknown, other: unknown): boolean {
  return one === other || JSON.stringify(one) === JSON.stringify(other);
}

export function namesOf<Fields extends object>(part: Partial<Fields>): (keyof Fields)[] {
  // Drops nothing, since these keys are all in `part`. It only narrows the type.
  return Object.keys(part).filter((name): name is Extract<keyof Fields, string> => name in part);
}

/**
 * Skips names that `part` lacks instead of setting them to undefined, which would overwrite values
 * when the result is spread over others.
 */
export function only<Fields extends object>(
  part: Partial<Fields>,
  names: readonly (keyof Fields)[],
): Partial<Fields> {
  const picked: Partial<Fields> = {};
  for (const name of names) if (Object.hasOwn(part, name)) picked[name] = part[name];
  return picked;
}

export function without<Fields extends object>(
  part: Partial<Fields>,
  names: readonly (keyof Fields)[],
): Partial<Fields> {
  return only(
    part,
    namesOf(part).filter((name) => !names.includes(name)),
  );
}
