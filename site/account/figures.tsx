/** How much there is of what, by its name. */
export const Figures = ({ of }: { of: Record<string, string | number> }) => (
  <dl className="l-figures">
    {Object.entries(of).map(([name, value]) => (
      <div key={name}>
        <dt>{name}</dt>
        <dd>{value}</dd>
      </div>
    ))}
  </dl>
);
