/** A large number in few signs: 1.5k, 1.2w (万). */
export function formatCount(value: unknown): string {
  const count = Number(value ?? 0);
  if (count >= 10_000) return `${(count / 10_000).toFixed(1)}w`;
  return count >= 1000 ? `${(count / 1000).toFixed(1)}k` : String(count);
}
