import { Route, Routes } from "react-router";
import { useSession } from "../requests/session";
import { StudioCatalogue } from "./catalogue";
import { createCatalogue } from "./catalogue-works";
import { StudioEditorPage } from "./studio-editor-page";

const catalogue = createCatalogue();

/** The studio's pages below "/studio". */
export default function StudioRoutes() {
  const { user } = useSession();
  if (user === undefined) return <p className="loading">加载中…</p>;
  return (
    <Routes>
      <Route path="/" element={<StudioCatalogue catalogue={catalogue} />} />
      <Route path="/:id" element={<StudioEditorPage />} />
    </Routes>
  );
}
