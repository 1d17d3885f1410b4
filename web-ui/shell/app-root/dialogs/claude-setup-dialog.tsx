export function ClaudeSetupDialog() {
  return null;
}
