// @ts-check
// A process of its own: prints the master key that the operating system's keyring holds for a service, and makes it at
// first need. While the system asks for the keyring's password, nothing but the end of the process takes the call back.
import { spawnSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import { Entry } from "@napi-rs/keyring";

// Without this option a Linux machine without a keyring service gets the kernel's, which forgets everything at a restart.
const options = /** @type {const} */ ({ linux: { store: "secret-service" } });
const place = /** @type {const} */ ([process.argv[2] ?? "", "master-key", options]);

const entry = openEntry();
try {
  if (!entry.getPassword()) storeNewKey();
  process.stdout.write(entry.getPassword() ?? "");
} catch {
  // There is a keyring, but the user hasn't opened it.
  process.exitCode = 2;
}

function openEntry() {
  try {
    return new Entry(...place);
  } catch {
    // KDE's wallet is a keyring only while it runs, and a login without a password doesn't start it. A question does.
    for (const wallet of ["kwalletd6", "kwalletd5"])
      ask(`org.kde.${wallet}`, `/modules/${wallet}`, "org.kde.KWallet.isEnabled");
    return new Entry(...place);
  }
}

function storeNewKey() {
  const standard = ask(
    "org.freedesktop.secrets",
    "/org/freedesktop/secrets",
    "org.freedesktop.Secret.Service.ReadAlias",
    "string:default",
  );
  // Whoever logs in without a password may have no keyring yet. One that is named gets made, and the desktop asks for its
  // password. Under these names a login with the same password opens it.
  const name = process.env.XDG_CURRENT_DESKTOP?.includes("KDE") ? "kdewallet" : "login";
  const target = standard === "/" ? Entry.withTarget(name, ...place) : entry;
  target.setPassword(randomBytes(32).toString("base64"));
}

/** @param {string} service @param {string} path @param {string[]} call */
function ask(service, path, ...call) {
  const args = ["--session", "--print-reply=literal", `--dest=${service}`, path, ...call];
  return spawnSync("dbus-send", args, { encoding: "utf8" }).stdout?.trim();
}
