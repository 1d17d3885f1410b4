export function WhatsNewCheck() {
  return null;
}
