/** Whether mails and documents can be read into clients' brains. */
export async function listBrainLoads(): Promise<{ enabled: boolean }> {
  return { enabled: false };
}
