import "../assets/interface.css";
import "./companion-panel.css";
import type { CompanionBridge, CompanionProfile } from "../contract/bridge";
import { failureText } from "./kit/failures";
import { fill, html } from "./kit/markup";
import { avatar } from "./kit/world-ui";

declare global {
  var companion: CompanionBridge;
}

async function start(): Promise<void> {
  companion.onProfile(profile => void greet(profile));
  await greet(await companion.profile());
}

/** Shows who is here, and says so when nobody can answer. */
async function greet(profile: CompanionProfile): Promise<void> {
  show(profile);
  try {
    await companion.request("voiceOptions");
  } catch (error) {
    setStatus(failureText(error));
  }
}

function show(profile: CompanionProfile): void {
  const portrait = { name: profile.name, avatar: typeof profile.avatar === "string" ? profile.avatar : "" };
  fill(
    document.body,
    html`<main class="cp-panel">
      ${avatar(portrait)}
      <h1 translate="no">${profile.name}</h1>
      <p class="cp-status" role="status"></p>
    </main>`,
  );
  document.title = `${profile.name} · 澜庭助手`;
}

function setStatus(text: string): void {
  const status = document.querySelector(".cp-status");
  if (status) status.textContent = text;
}

void start();
