/*
 * Lets a person who isn't a member join an open community at once, or apply to a closed one with a
 * note. Both ways send the same request and end in showJoined, which enters the community or
 * reports that the application was sent. Before the request, needProfile decides whether to go on
 * now or leave the step to the wish it was given.
 */
import type { App } from "../app/app";
import { createFormRun } from "../forms/form-run";
import { tellWhenLeft } from "../forms/left-form";
import { createOnceForms } from "../forms/once-form";
import { openPanel, type Panel } from "../forms/panel";
import { html, type Markup } from "../kit/html";
import { isRecord } from "../kit/records";
import { failureText } from "../kit/request-json";
import type { GroupRecord } from "./group-record";

export interface JoinOptions {
  app: App;
  owner: string;
  /**
   * True lets the caller go on by itself. On false the caller stops, and the wish holds the whole
   * remaining step, request included.
   */
  needProfile: (wish: () => Promise<void>) => boolean;
  /** Opens the community for its new member. */
  enter: (group: GroupRecord) => Promise<void>;
}

const openContent = ({ description }: GroupRecord): Markup => html`<p class="plain-text" dir="auto">${description}</p>
  <p class="hint">Открытое сообщество. Нажмите «Вступить», чтобы открыть переписку.</p>
  <button class="primary" type="button">Вступить</button>`;

/**
 * The id and the field name are used again in openJoinPanel, so they have to change together.
 */
const applicationForm = html`<form id="joinForm"><label>Расскажите о себе<textarea name="note" maxlength="500" rows="3" autocomplete="off" placeholder="Почему хотите вступить"></textarea></label>
  <p class="form-error" role="alert"></p><button type="submit">Подать заявку</button></form>`;

/**
 * With a request pending there is no form, and openJoinPanel then has nothing to attach.
 */
const closedContent = ({
  description,
  rules,
  membership,
}: GroupRecord): Markup => html`<p class="plain-text" dir="auto">${description}</p>
  <h3>Правила</h3><p class="plain-text" dir="auto">${rules || "Условия уточняются у создателя"}</p>
  ${membership === "pending" ? html`<p class="hint">Заявка отправлена. Содержание откроется после одобрения.</p>` : applicationForm}`;

/** The panel of a community for people who aren't members: its description, and a way to join. */
export function openJoinPanel({ app, owner, needProfile, enter }: JoinOptions, group: GroupRecord): void {
  const { notice } = app;
  const isOpen = group.access === "open";
  const content = isOpen ? openContent(group) : closedContent(group);
  const panel: Panel = openPanel(app, { title: group.title, owner, content });

  const ask = (more: object = {}) => app.api("groups/join", { group: group.id, ...more }, owner);

  // Once the panel is no longer current, the reply moves the person nowhere.
  async function goOn(reply: unknown): Promise<void> {
    if (!panel.isCurrent()) return;
    panel.close();
    await showJoined(reply);
  }

  async function showJoined(reply: unknown): Promise<void> {
    // people who were invited to a closed community become members at once
    if (isRecord(reply) && reply.membership === "accepted") return enter(group);
    notice("Заявка отправлена создателю");
    await app.route("groups");
  }

  // Just the open community has a button of this class; the submit button of the application has
  // none, so one of the two ways is wired.
  const button = panel.root.querySelector<HTMLButtonElement>(".primary");
  if (button)
    button.onclick = async () => {
      // The wish calls showJoined and not goOn, which would drop the reply if the panel were no
      // longer current by then.
      if (!panel.isCurrent() || !needProfile(async () => showJoined(await ask()))) return;
      button.disabled = true;
      try {
        const text = `Нет подтверждения, что вы вступили в «${group.title}».`;
        await goOn(await tellWhenLeft(() => ask(), { isCurrent: panel.isCurrent, notice, text }));
      } catch (error) {
        if (panel.isCurrent()) notice(failureText(error));
      } finally {
        // Runs after a failure too, so that joining can be tried again.
        button.disabled = false;
      }
    };
  const application = panel.root.querySelector<HTMLFormElement>("#joinForm");
  if (!application) return;
  const forms = createOnceForms(owner, "communities");
  forms.keep(application, group.id);
  createFormRun(notice)("#joinForm", async ({ note }) => {
    // Shared by the direct way and the wish, so that both send through the same once-form.
    const apply = () => forms.send(application, () => ask({ note }));
    if (needProfile(async () => showJoined(await apply()))) await goOn(await apply());
  });
}
