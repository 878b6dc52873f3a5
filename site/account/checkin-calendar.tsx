import type { CheckinCalendar } from "../../contract/online";

/** Days in a row stand on one unbroken line. */
export function MonthOfCheckins({ calendar }: { calendar: CheckinCalendar | undefined }) {
  return (
    <section>
      <h2>本月签到日历</h2>
      <p className="l-muted">
        {calendar ? `已签到 ${calendar.signed.length} 天 · 连续 ${calendar.consecutive} 天` : "加载中…"}
      </p>
      <div className="l-tides">
        {["一", "二", "三", "四", "五", "六", "日"].map(day => (
          <span key={day} className="l-weekday">
            {day}
          </span>
        ))}
        {calendar && <Days calendar={calendar} />}
      </div>
    </section>
  );
}

const Days = ({ calendar: { month, signed } }: { calendar: CheckinCalendar }) =>
  daysOf(month).map(({ day, key, column }) => {
    const isSigned = signed.includes(key);
    return (
      <span
        key={key}
        className={isSigned ? "l-day signed" : "l-day"}
        style={day === 1 ? { gridColumn: column } : undefined}
      >
        {day}
        {isSigned && <i> ✓</i>}
      </span>
    );
  });

/** The days of a month such as "2026-02". Monday is the first column. */
export function daysOf(month: string): { day: number; key: string; column: number }[] {
  const [year = 0, number = 1] = month.split("-").map(Number);
  const length = new Date(Date.UTC(year, number, 0)).getUTCDate();
  const first = (new Date(Date.UTC(year, number - 1, 1)).getUTCDay() + 6) % 7;
  return Array.from({ length }, (_day, place) => ({
    day: place + 1,
    key: `${month}-${String(place + 1).padStart(2, "0")}`,
    column: ((first + place) % 7) + 1,
  }));
}
