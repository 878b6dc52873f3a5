import { Route, Routes } from "react-router";
import { useKept } from "../controls/reader";
import { StudioCatalogPage } from "./catalogue";
import { createCatalogue } from "./catalogue-works";
import { StudioEditorPage } from "./studio-editor-page";

/** The studio's pages below "/studio". */
export default function StudioRoutes() {
  const catalogue = useKept("studio", createCatalogue);
  return (
    <Routes>
      <Route path="/" element={<StudioCatalogPage catalogue={catalogue} />} />
      <Route path="/:id" element={<StudioEditorPage />} />
    </Routes>
  );
}
