import type { Bond } from "../../contract/library";
import type { Office, OfficePost, PostSource } from "../../contract/office";
import { asDanger, keepEntries } from "../../kit/dialogs";
import { entries, entry, option, selectField, textField, tick, trimmedEntry } from "../../kit/form-fields";
import { type Acts, html, type Markup } from "../../kit/markup";
import { redraw } from "../../kit/world-redraw";
import { button, dotted } from "../../kit/world-ui";
import { cardName } from "../../story/people";
import { citedAnew } from "./citations";
import { jobsFor, meetingRole, postIn, projectName, updateAppointment } from "./office-appointments";
import { type OfficeContext, readAgain } from "./office-context";
import type { OfficePage } from "./office-page";
import { pluginEnabled, workspaceKey } from "./office-store";
import { options, runInDialog, userText } from "./office-view";

/** Companions who can be asked. */
const present = (bonds: Bond[]): Bond[] => bonds.filter(({ archived }) => !archived);

export function appointmentCards({ appointments = [] }: Office, bonds: Bond[], workspaceId: string): Markup {
  const cards = appointments
    .filter(post => post.workspaceId === workspaceId)
    .flatMap(post => {
      const bond = present(bonds).find(({ id }) => id === post.bondId);
      return bond ? [postRow(post, bond)] : [];
    });
  return html`<section>
    <header class="of-sidehead"><h2>长期助手</h2>${button("hire", "聘用角色", "", "text")}</header>
    ${cards.length > 0 ? cards : html`<p class="l-muted">从羁绊中选择角色，给他安排岗位、技能与项目资料。</p>`}
  </section>`;
}

const postRow = ({ id, name }: OfficePost, bond: Bond): Markup =>
  html`<div class="of-post" data-key="${id}">
    <p>${dotted(html`<b translate="no">${cardName(bond)}</b>`, userText(name))}</p>
    ${button("assign-hire", "派单", id, "text")}${button("edit-hire", "设置", id, "text")}
  </div>`;

/** Contacts to choose from, each with the save that they come from. */
const contactField = (label: string, bonds: Bond[], chosen = ""): Markup =>
  selectField(
    "bond",
    label,
    html`${bonds.map(bond => option(bond.id, `${cardName(bond)} · ${bond.saveName}`, bond.id === chosen, "no"))}`,
  );

export function hireActs(page: OfficePage): Acts {
  const { ctx, store, popup, ask, draft, runs, show } = page;
  const inviteFirst = (title: string, text: string) =>
    void popup(title, html`<p>${text}</p>`, "前往vozi", () => ctx.go("bonds"));
  const postAndBond = (postId: string) => {
    const post = store.appointments?.find(({ id, workspaceId }) => id === postId && workspaceId === store.workspaceId);
    const bond = present(ctx.db.bonds).find(({ id }) => id === post?.bondId);
    if (!post || !bond) throw new Error("该岗位或角色暂不可用。");
    return { post, bond };
  };
  return {
    companion() {
      const bonds = present(ctx.db.bonds);
      if (bonds.length === 0) return inviteFirst("澜庭助手", "从游玩存档邀请一位角色后，就能在桌面与对方一起工作。");
      const field = contactField("羁绊联系人", bonds, ctx.db.settings.companionBondId);
      popup("选择陪伴角色", field, "打开桌面小窗", form => ctx.openCompanion(entry(form, "bond")));
    },
    hire() {
      const bonds = present(ctx.db.bonds);
      if (bonds.length === 0) return inviteFirst("聘用长期助手", "从作品存档邀请一位角色后，即可为他设置项目岗位。");
      popup("聘用角色", contactField("来自存档的联系人", bonds), "设置岗位", form => {
        configureAppointment(page, entry(form, "bond"), store.workspaceId);
      });
    },
    "edit-hire"(id) {
      const { post, bond } = postAndBond(id);
      configureAppointment(page, bond.id, post.workspaceId);
    },
    "assign-hire"(id) {
      const { post, bond } = postAndBond(id);
      const sources = structuredClone(draft().sources);
      const body = html`<div class="of-form">
        <p class="l-muted">${dotted(userText(post.name), userText(projectName(store, post.workspaceId)))}</p>
        ${textField("goal", "本次任务", { required: true, max: 6000, rows: 4, face: "hand", value: draft().prompt })}
        ${
          sources.length > 0 &&
          html`<fieldset class="of-scope"><legend>附加这次任务的材料</legend>${sources.map(({ name, key }) => tick("source", userText(name), false, key))}</fieldset>`
        }
        ${textField("note", "本次临时材料（可选）", { max: 120_000, rows: 3, face: "book", placeholder: "粘贴本次会议记录" })}
        <p class="s-note">本岗位已获准使用 ${post.sources.length} 份长期材料。</p>
      </div>`;
      const box = popup(html`委派给 ${userText(cardName(bond))}`, body, "派发任务", async form => {
        // Each by itself: what it cites of the others has another place in the post's task, or none.
        const ticked = entries(form, "source");
        const chosen = sources.flatMap(source =>
          ticked.includes(source.key ?? "") ? citedAnew(sources, [source]) : [],
        );
        const extraSources = await readAgain(ask, post.workspaceId, chosen);
        const note = trimmedEntry(form, "note");
        const { id: taskId } = await runs.dispatchCompanionTask(ctx, bond, entry(form, "goal"), {
          jobId: post.id,
          extraSources: note ? [...extraSources, { name: "本次临时材料", text: note }] : extraSources,
        });
        show({ page: "work", taskId, taskTab: "result" });
      });
      keepEntries(ctx, box, id);
    },
  };
}

/** The workspace in which a companion's post is shown first. */
export function usualWorkspace(store: Office, bondId: string): string {
  const [post, ...others] = jobsFor(store, bondId);
  return post && others.length === 0 ? post.workspaceId : store.workspaceId;
}

/** Opens the post of a companion in a workspace, or the form for a new one. */
export function configureAppointment(office: OfficeContext, bondId: string, workspaceId: string): HTMLDialogElement {
  const { ctx, store, popup, change } = office;
  const bond = present(ctx.db.bonds).find(({ id }) => id === bondId);
  if (!bond) throw new Error("请先恢复该羁绊。");
  const prior = postIn(store, bondId, workspaceId);
  const title = cardName(bond);
  /** The materials on offer, each with its tick. */
  const grants = (prior?.sources ?? []).map(source => ({ source, isTicked: true }));

  const box = popup(
    html`长期岗位 · ${userText(title)}`,
    postForm(office, bond, workspaceId, prior),
    prior ? "保存岗位" : "确认聘用",
    async form => {
      const values = {
        name: entry(form, "name"),
        role: entry(form, "role"),
        preference: entry(form, "preference"),
        connectionId: entry(form, "connection"),
        // A skill that is off in this project isn't on offer there, and may be on again later.
        plugins: [
          ...entries(form, "plugin"),
          ...(prior?.plugins.filter(id => !pluginEnabled(store, id, workspaceId)) ?? []),
        ],
        sources: grants.filter(({ isTicked }) => isTicked).map(({ source }) => source),
      };
      await change(store, () => ({ appointments: updateAppointment(store, bondId, workspaceId, values, prior) }));
      ctx.toast(`已保存 ${title} 的长期岗位`);
    },
  );

  const list = box.querySelector(".of-grants") as HTMLElement;
  const drawGrants = () => {
    redraw(list, html`${grants.map(({ source }, at) => tick("grant", grantLabel(source), true, at))}`);
    for (const [at, field] of list.querySelectorAll("input").entries()) field.checked = !!grants[at]?.isTicked;
  };
  const add = (source: PostSource) => {
    const known = grants.find(one => one.source.file && source.file && one.source.path === source.path);
    if (known) Object.assign(known, { source, isTicked: true });
    else grants.push({ source, isTicked: true });
    drawGrants();
  };
  /** What was added here and is ticked stands in fields, which are kept with all that is written in the form. */
  const keepAdded = () => {
    const added = grants.flatMap(({ source, isTicked }) =>
      isTicked && !prior?.sources.includes(source) ? source : [],
    );
    const hold = (name: string, sources: PostSource[], none: string) => {
      const field = box.querySelector(`[name=${name}]`) as HTMLInputElement;
      field.value = sources.length > 0 ? JSON.stringify(sources) : none;
    };
    const [texts, files] = [added.filter(({ file }) => !file), added.filter(({ file }) => file)];
    hold("notes", texts, "");
    // Where the form is shown for another project, they wait behind its name.
    hold("files", files, workspaceKey(workspaceId));
    box.dispatchEvent(new Event("input"));
  };
  drawGrants();
  keepAdded();
  box.addEventListener("change", ({ target }) => {
    const { name, value, checked } = target as HTMLInputElement;
    if (name === "notes" || name === "files") (JSON.parse(value) as PostSource[]).forEach(add);
    const grant = name === "grant" && grants[Number(value)];
    if (grant) grant.isTicked = checked;
    keepAdded();
    if (name !== "workspace") return;
    // Each project has its own form. What was written in a new one goes along into another new one.
    (target as HTMLSelectElement).value = workspaceId;
    box.addEventListener("close", () => configureAppointment(office, bondId, value));
    box.close();
  });
  runInDialog(ctx, box, {
    async "choose-files"() {
      const chosen = await office.ask("chooseSources", { workspaceId });
      if (chosen.length > 0 && !box.open) throw new Error("岗位设置已经关闭，刚选的文件没有加入。请重新打开后再选。");
      for (const { token, name, path } of chosen) add({ file: true, token, name, path });
      keepAdded();
    },
    "add-note"() {
      const body = html`<div class="of-form">
        ${textField("name", "名称", { required: true, max: 120 })}
        ${textField("text", "正文", { required: true, max: 120_000, rows: 5, face: "book" })}
      </div>`;
      const note = popup("添加岗位资料", body, "添加", form => {
        const [name, text] = [trimmedEntry(form, "name"), trimmedEntry(form, "text")];
        if (!name || !text) throw new Error("请填写资料名称和正文。");
        add({ name, text });
        keepAdded();
      });
      keepEntries(ctx, note, (prior ?? bond).id);
    },
    dismiss: () => dismissPost(office, bond, prior, () => box.close()),
  });
  keepEntries(ctx, box, (prior ?? bond).id);
  return box;
}

/** Last year's file may have the same name as this year's. */
const grantLabel = (source: PostSource): Markup =>
  html`${userText(source.file ? source.path : source.name)}${source.file && !source.token && html`<span>（需重新授权）</span>`}`;

function postForm(
  { ctx, store }: OfficeContext,
  bond: Bond,
  workspaceId: string,
  prior: OfficePost | undefined,
): Markup {
  const { connections } = ctx.db.settings;
  const connectionId = prior?.connectionId ?? "";
  const isLost = connectionId !== "" && !connections.some(({ id }) => id === connectionId);
  const skills = store.plugins.filter(({ id }) => pluginEnabled(store, id, workspaceId));
  const hasSkill = (id: string) => (prior ? prior.plugins : ["outline", "numbers"]).includes(id);
  return html`<div class="of-form">
    <p class="l-muted">${dotted(userText(cardName(bond)), userText(bond.saveName || bond.title))}</p>
    ${selectField("workspace", "所属项目", html`${option("", "临时工作台", !workspaceId)}${options(store.spaces, workspaceId)}`)}
    ${textField("name", "岗位名称", { required: true, max: 60, value: prior?.name ?? "会议纪要助手" })}
    ${textField("role", "职责与交付要求", {
      required: true,
      max: 4000,
      rows: 4,
      face: "hand",
      value: prior?.role ?? meetingRole,
    })}
    ${textField("preference", "本岗位的长期工作规范", {
      max: 3000,
      rows: 2,
      face: "hand",
      placeholder: "例如：先列风险，再列负责人。",
      value: prior?.preference,
    })}
    ${selectField(
      "connection",
      "工作模型",
      html`${option("", "使用办公默认模型")}${isLost && option(connectionId, "原模型连接已失效", true)}${options(connections, connectionId)}`,
    )}
    <fieldset class="of-scope"><legend>岗位技能</legend>
      ${skills.map(({ id, name }) => tick("plugin", userText(name), hasSkill(id), id))}
    </fieldset>
    <fieldset class="of-scope"><legend>长期授权材料</legend>
      <div class="of-grants"></div>
      <input type="hidden" name="notes"><input type="hidden" name="files">
      <div class="ui-actions">
        ${!!workspaceId && button("choose-files", "选择项目文件", "", "small")}
        ${button("add-note", "添加文字资料", "", "small")}
      </div>
      <p class="s-note">文件在每次派单时读取当前版本。勾选的资料会发送给工作模型。</p>
    </fieldset>
    ${prior && html`<div>${button("dismiss", "解除这个岗位", "", "text")}</div>`}
  </div>`;
}

function dismissPost(office: OfficeContext, bond: Bond, prior: OfficePost | undefined, onDismissed: () => void): void {
  const { store, popup, change } = office;
  if (!prior) return;
  const text = html`<p>解除 ${userText(cardName(bond))} 在 ${userText(projectName(store, prior.workspaceId))} 的岗位与岗位材料授权。已交付的任务仍可查看。</p>`;
  const confirm = popup("解除岗位", text, "确认解除", async () => {
    await change(store, () => {
      if (!store.appointments?.includes(prior)) throw new Error("岗位已经更改，请重新打开设置。");
      return { appointments: store.appointments.filter(post => post !== prior) };
    });
    onDismissed();
  });
  asDanger(confirm);
}
