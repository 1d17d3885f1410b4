/** Splits a path such as "/home/ann/code/shop/" into "/home/ann/code/" and "shop". */
export function splitFolder(path: string): { leading: string; name: string } {
  const plain = path.replace(/[/\\]+$/, "");
  const at = Math.max(plain.lastIndexOf("/"), plain.lastIndexOf("\\")) + 1;
  return { leading: plain.slice(0, at), name: plain.slice(at) };
}
