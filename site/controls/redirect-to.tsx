import { useEffect } from "react";
import { Link, useNavigate } from "react-router";
import { useLanguage } from "../languages/use-language";

/** Goes on to another page, which takes the place of this one in the history. */
export function RedirectTo({ to }: { to: string }) {
  const { t } = useLanguage();
  const navigate = useNavigate();
  useEffect(() => void navigate(to, { replace: true }), [navigate, to]);
  return (
    <div className="content">
      <Link to={to}>{t("ip.action.back")}</Link>
    </div>
  );
}
