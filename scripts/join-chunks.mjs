import { build } from "esbuild";

/** The file that contains the joined chunks. */
const WHOLE = "whole.js";

/**
 * Joins chunks that are always loaded together into one file, because Node spends most of its start time on finding,
 * reading and linking two hundred files. Each module still exists only once, because all other chunks import it from
 * that file.
 *
 * `files` are the built files of one folder by name, as {text, imports, exports, isEntry}. Joins everything that
 * `starts` import statically, except what `apart` import: those run in threads of their own and should load no more
 * than they need. Returns the texts of all files by name.
 */
export async function joinChunks(files, starts, apart, options) {
  const untouched = closureOf(files, apart);
  const members = [...closureOf(files, starts)].filter((name) => !untouched.has(name));
  /** Used to make names unique, because two chunks may export the same name. */
  const numbers = new Map(members.map((name, at) => [name, at]));
  const exportOf = (name, each) => `$${numbers.get(name)}_${each}`;

  function everything() {
    const lines = members.map((name) => {
      const names = files.get(name).exports.map((each) => `${each} as ${exportOf(name, each)}`);
      return names.length > 0 ? `export { ${names} } from "./${name}";` : `import "./${name}";`;
    });
    return lines.join("\n");
  }

  /** Returns what replaces a chunk: it re-exports the chunk's names from the joined file. */
  function passOn(name) {
    const names = files.get(name).exports.map((each) => `${exportOf(name, each)} as ${each}`);
    return names.length > 0 ? `export { ${names} } from "./${WHOLE}";` : `import "./${WHOLE}";`;
  }

  async function bundle(contents, load) {
    const plugin = {
      name: "join",
      setup({ onResolve, onLoad }) {
        onResolve({ filter: /^\.\// }, ({ path, kind }) => {
          const name = path.slice(2);
          return kind !== "dynamic-import" && numbers.has(name)
            ? { path: name, namespace: "chunk" }
            : { path, external: true };
        });
        onLoad({ filter: /.*/, namespace: "chunk" }, ({ path }) => ({ contents: load(path) }));
      },
    };
    const { outputFiles } = await build({ ...options, stdin: { contents }, plugins: [plugin] });
    return outputFiles[0].text;
  }

  const others = [...files].filter(([name, { isEntry }]) => !numbers.has(name) || isEntry);
  const texts = others.map(async ([name, { text }]) => {
    if (untouched.has(name)) return [name, text];
    return [name, numbers.has(name) ? passOn(name) : await bundle(text, passOn)];
  });
  const whole = bundle(everything(), (name) => files.get(name).text);
  return new Map([[WHOLE, await whole], ...(await Promise.all(texts))]);
}

/** Returns these files and all files that they import statically, directly or through others. */
function closureOf(files, names, found = new Set()) {
  for (const name of names) {
    if (found.has(name)) continue;
    found.add(name);
    closureOf(files, files.get(name).imports, found);
  }
  return found;
}
