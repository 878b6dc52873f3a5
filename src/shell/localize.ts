export async function localize(_language: string): Promise<void> {}
