import "../assets/interface.css";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { BrowserRouter, Route, Routes } from "react-router";

const root = document.getElementById("root");
if (root)
  createRoot(root).render(
    <StrictMode>
      <BrowserRouter>
        <Routes>
          <Route path="*" element={<p className="empty">页面不存在</p>} />
        </Routes>
      </BrowserRouter>
    </StrictMode>,
  );
