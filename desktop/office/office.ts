import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { realpath, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, join } from "node:path";
import { fieldsOf } from "../../contract/loose-values";
import type { OfficeActions, OfficeSpace } from "../../contract/office";
import type { ChannelRegistry } from "../channels";
import type { Desktop, Platform } from "../platform/types";
import { rootFor } from "./confinement";
import { createExports } from "./exports";
import { plainMessage } from "./failures";
import { openPermissions, type PermissionsStore } from "./permissions";
import { gitInfo, projectSearch, projectTests } from "./project-tools";
import { createRevisions } from "./revisions";
import { createScriptTests } from "./script-tests";
import { chooseSources, refreshSources } from "./sources";

interface OfficeParts {
  desktop: Desktop;
  ask: Platform["ask"];
  dataFolder: string;
  /** Where exports go that belong to no granted folder. */
  documentsFolder?: string;
}

type Data = Record<string, unknown>;
type Action = (data: Data) => unknown;

export function registerOffice({ ipc, ...parts }: OfficeParts & { ipc: ChannelRegistry }): void {
  const office = createOffice(parts);
  ipc.handle("office:action", (_request, action, data) => office.act(action, data));
  ipc.handle("office:js-tests", ({ window }, action, data) => office.test(window, action, data));
}

/** The one place where the office touches the user's files. Its pages hold ids, which are turned into paths here. */
export function createOffice({ desktop, ask, dataFolder, documentsFolder = findDocuments() }: OfficeParts) {
  const permissions = openPermissions(dataFolder);
  const rootOf = async ({ workspaceId }: Data) => rootFor(await permissions.read(), workspaceId);
  const revisions = createRevisions({ permissions, dataFolder, ask });
  const files = createExports({ permissions, desktop, documentsFolder });
  const testScripts = createScriptTests({ permissions, desktop, ask });
  const actions = new Map<string, Action>(
    Object.entries({
      chooseWorkspace: data => chooseWorkspace(permissions, desktop, data),
      checkWorkspace: data => checkWorkspace(permissions, data),
      revokeWorkspace: data => revokeWorkspace(permissions, data),
      chooseSources: data => chooseSources({ permissions, desktop }, data),
      refreshSources: data => refreshSources({ permissions }, data),
      applyRevision: revisions.apply,
      restoreRevision: revisions.restore,
      gitInfo: async data => gitInfo(await rootOf(data)),
      searchProject: async data => projectSearch(await rootOf(data), data.query),
      projectTests: async data => projectTests(await rootOf(data), desktop),
      importDefinition: files.importDefinition,
      exportDefinition: files.exportDefinition,
      export: files.exportText,
      exportMedia: files.exportMedia,
      reveal: files.reveal,
    } satisfies Record<keyof OfficeActions, Action>),
  );

  return {
    act: (action: unknown, data: unknown) =>
      inPlainWords(async () => {
        const run = actions.get(String(action));
        if (!run) throw new Error("未识别的办公操作");
        return run(fieldsOf(data));
      }),
    test: (window: Parameters<typeof testScripts>[0], action: unknown, data: unknown) =>
      inPlainWords(() => testScripts(window, action, fieldsOf(data))),
  };
}

/** It may have a name in the user's language, or lie in a cloud folder. Then the system's dialog knows best where to begin. */
function findDocuments(): string | undefined {
  const usual = join(homedir(), "Documents");
  return existsSync(usual) ? usual : undefined;
}

async function inPlainWords(task: () => Promise<unknown>): Promise<unknown> {
  try {
    return await task();
  } catch (error) {
    throw new Error(plainMessage(error), { cause: error });
  }
}

/**
 * A folder keeps its id when it is granted again. A workspace whose folder was moved, or that came from another
 * computer, goes on in the folder that the user now chooses for it. What is chosen while its drive isn't connected is
 * another one.
 */
async function chooseWorkspace(
  permissions: PermissionsStore,
  desktop: Pick<Desktop, "askForPath">,
  { workspaceId }: Data,
): Promise<Omit<OfficeSpace, "revoked"> | null> {
  const path = await desktop.askForPath({ kind: "folder", title: "打开本地工作区" });
  if (!path) return null;
  const root = await realpath(path);
  const index = await permissions.read();
  const { spaces, revoked, selections } = index;
  const known = [...spaces, ...revoked].find(([, folder]) => folder === root)?.[0];
  const isHomeless = isWorkspaceId(workspaceId) && (await checkWorkspace(permissions, { workspaceId })) === "missing";
  const files = [...selections.values()].filter(file => file.workspaceId === workspaceId);
  // Whoever renames a folder may have cleared it out. Drives lie side by side, and another one is no new name.
  const [parent, { dev }] = [dirname(root), await stat(root)];
  const isRenamed = dirname(spaces.get(String(workspaceId)) ?? "") === parent && (await stat(parent)).dev === dev;
  const isMoved = files.length === 0 || isRenamed || files.some(file => existsSync(join(root, file.relative)));
  const id = known ?? (isHomeless && isMoved ? workspaceId : randomUUID());
  revoked.delete(id);
  spaces.set(id, root);
  await permissions.persist();
  return { id, name: basename(root) || root, path: root };
}

const isWorkspaceId = (id: unknown): id is string => typeof id === "string" && /^[0-9a-f-]{36}$/.test(id);

async function checkWorkspace(
  permissions: PermissionsStore,
  { workspaceId }: Data,
): Promise<"granted" | "revoked" | "missing"> {
  const index = await permissions.read();
  if (index.revoked.has(String(workspaceId))) return "revoked";
  return rootFor(index, workspaceId).then(
    () => "granted",
    () => "missing",
  );
}

async function revokeWorkspace(permissions: PermissionsStore, { workspaceId }: Data): Promise<true> {
  const { spaces, revoked } = await permissions.read();
  const id = String(workspaceId);
  const root = spaces.get(id);
  if (root === undefined) return true;
  spaces.delete(id);
  revoked.set(id, root);
  await permissions.persist();
  return true;
}
