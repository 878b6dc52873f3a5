/** Where works begin, and where the author finds them again, at "/studio". */
export function StudioCatalogue() {
  return <main className="l-studio-catalog" />;
}
