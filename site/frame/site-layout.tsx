import { type ReactNode, useEffect } from "react";
import { useLocation } from "react-router";
import "./site-layout.css";
import "./sky.css";

/** The frame around every page of the site. Style sheets of authors and pages know it by its classes. */
export function SiteLayout({ children }: { children: ReactNode }) {
  const { pathname } = useLocation();
  useEffect(() => {
    document.body.dataset.page = pathname.split("/")[1] || "explore";
  }, [pathname]);
  return (
    <div className="app l-universe-app">
      <aside className="sidebar" aria-label="站点导航" />
      <div className="main">{children}</div>
    </div>
  );
}
