/*
 * Connects the markup of the login page with the steps of signing in, and expects that markup to
 * be in the document already. The start form gives a contact, requestCode turns it into a
 * challenge held by the code step, and a typed code or a confirmed call yields a result that goOn
 * carries through account choice and PIN until the page is left. Recovery joins the same path with
 * a reserve address. The steps share the mode, the pending flag and the recovery state, and
 * update() derives the buttons from them after each change.
 */
import { unheard } from "../kit/faults";
import { createLifetime } from "../kit/lifetime";
import { isRecord } from "../kit/records";
import type { Fetcher } from "../kit/request-json";
import { consentRecord } from "../model/consent-record";
import { whenReachable } from "../offline/when-reachable";
import { createAccountEntry } from "./account-entry";
import { type AuthCall, authRequest } from "./auth-request";
import { type AuthRetryStorage, browserAuthRetryStorage } from "./auth-retry-storage";
import { type AuthVerifyResult, readVerifyResult } from "./auth-verify-result";
import { createCallCheckWatch } from "./call-check-watch";
import { createCodeStep, readChallenge } from "./code-step";
import { fillCountrySelect } from "./country-select";
import { authRetryKey, type LoginChoice } from "./login-choice";
import { createLoginView, part, say } from "./login-view";
import { createLoginWaits } from "./login-waits";
import { createRecoveryForm } from "./recovery-form";
import { createStartForm } from "./start-form";
import { wayOn } from "./way-in";

export interface LoginPageOptions {
  address?: URL;
  fetcher?: Fetcher;
  storage?: AuthRetryStorage;
  leave?: (address: string) => void;
}

/**
 * The mode is also sent to the server, as the "enrollment" of a request.
 */
type Mode = "register" | "login";

/**
 * The text also serves as a mark: loadChannels clears the error line only while it still holds
 * exactly this.
 */
const noChannels = "Не удалось проверить способы входа. Повторите загрузку.";
const noCountries = "Не удалось загрузить полный список кодов стран. Для телефона доступен +7; вход по почте доступен.";

const keyOf = (choice: LoginChoice | null) => (choice ? authRetryKey(choice.channel, choice.contact) : "");

/**
 * Whether the page begins with signing in instead of registering. On a slow line or offline it replaces the server's
 * "/login", where people arrive whose session has ended; they already have an account.
 */
const beginsWithSignIn = ({ pathname, searchParams }: URL) =>
  searchParams.get("mode") === "login" || (/^\/(login|account)$/.test(pathname) && !searchParams.has("new"));

/**
 * The page for registration and sign-in: a contact, its code or call, and the further steps that the account needs.
 * Codes, PINs and tickets stay in the memory of the page.
 */
export function startLoginPage({
  address = new URL(location.href),
  fetcher,
  storage = browserAuthRetryStorage(),
  leave = (address) => location.assign(address),
}: LoginPageOptions = {}): void {
  // Owns the window listeners. It ends when the page is hidden for good, but not when the browser
  // keeps it for Back.
  const life = createLifetime();
  const call: AuthCall = (action, data, options) => authRequest(action, data, { fetcher, ...options });
  let mode: Mode = "register";
  /** True while a request runs; the page sends one at a time. */
  let pending = false;
  /** The current code was sent to a reserve address. */
  let recovering = false;
  /** The reserve address that was typed last. It is cleared when the user edits the start form. */
  let recoveryContact = "";
  // Stays false until the configuration has arrived, and becomes true only for a literal true.
  let smsRetriever = false;

  const view = createLoginView();
  const { show, tell, clearLines, fail } = view;
  // The contact whose pauses are shown: a reserve address wins over the start form until it is
  // cleared.
  const contactKey = () => recoveryContact || keyOf(form.choice());
  // Reads pin and waits, which are declared further down. It may run only after both exist, so
  // nothing may call it while the forms are being created.
  const isBlocked = (key: string) => pending || pin.busy || waits.isPaused(key);

  const form = createStartForm({
    isBlocked: (choice) => isBlocked(keyOf(choice)),
    fail,
    onReady: () => waits.follow(),
  });
  // A reserve address is always an e-mail, so recovery is also blocked while the e-mail channel
  // isn't offered.
  const recovery = createRecoveryForm({ call, isBlocked: (key) => isBlocked(key) || !form.isOffered("email") });
  const step = createCodeStep({
    // During a recovery the contact of the start form is withheld, because the code didn't go
    // there. The same empty e-mail contact stands in when nothing valid is chosen.
    getContact: () => (recovering ? null : form.choice()) ?? { channel: "email", contact: "" },
    tell,
  });
  const waits = createLoginWaits({
    call,
    storage,
    line: part("error"),
    // Read anew on each call, so the pauses follow whichever contact and challenge are current.
    getContext: () => ({ key: contactKey(), challenge: step.challenge }),
    onChange: update,
  });
  const { goOn, pin, submitPin } = createAccountEntry({
    call,
    fetcher,
    view,
    dropCode: step.drop,
    openRecovery: recovery.open,
    // A recovery leaves the mode as it was, so "register" alone doesn't prove that this is a
    // registration.
    isRegistration: () => mode === "register" && !recovering,
    getContact: () => form.choice()?.contact ?? "",
    leave(next) {
      // This calls the option of startLoginPage, not the method around it, which has no name of
      // its own in scope.
      leave(wayOn(address, next));
      // Back can revive this page, which would then show no form
      life.listen(window, "pageshow", backToStart, { once: true });
    },
  });
  // the call is confirmed, so a failure after it isn't repeated by the watch and has to stay visible
  const goOnAfterCall = (result: AuthVerifyResult) => runRequest(() => goOn(result), fail);
  // The checks don't pass through runRequest, so waiting for a call doesn't count as pending. Only
  // the steps after it do.
  const callWatch = createCallCheckWatch({
    check: (challenge) => call("call-status", { challenge }),
    onPending: () => tell("Ожидаем звонок. Подтверждение придёт автоматически."),
    onStep: goOnAfterCall,
    onConfirmed: goOnAfterCall,
    onError: fail,
  });

  function watchCall(challenge: string): void {
    // The remaining time is passed as a function, so the watch can ask for it again while it runs.
    void callWatch.start(challenge, { remainingMs: step.remainingMs });
  }

  // Derives the buttons from the current state and can run at any time; the pauses call it every
  // second. The confirm button asks for pausesCode and not isPaused: the pause before a new code
  // must not stop anyone from entering the one just received.
  function update(): void {
    form.update();
    recovery.update();
    part<HTMLButtonElement>("confirmCode").disabled = step.isExpired() || pending || waits.pausesCode(contactKey());
  }

  // Doesn't look at pending itself, so the callers check it first. Two overlapping runs would let
  // the first to finish release the buttons under the second.
  async function runRequest(work: () => Promise<void>, onFailure: (error: unknown) => void): Promise<void> {
    pending = true;
    say("error", "");
    update();
    try {
      await work();
    } catch (error) {
      // Runs before the final update, so a pause that the failure brings already counts when the
      // buttons are set.
      onFailure(error);
    } finally {
      pending = false;
      update();
    }
  }

  // Keeps the choice and the nickname as they were at the start, because the user can go on typing
  // while the request runs.
  async function requestCode(): Promise<void> {
    const chosen = form.choice();
    if (!chosen || !form.isComplete() || isBlocked(keyOf(chosen))) return;
    const { channel, contact } = chosen;
    const nickname = mode === "register" ? form.nickname() : undefined;
    // A new request ends a recovery and drops the old challenge before anything is sent, so an
    // earlier code can't be entered against it.
    recovering = false;
    recoveryContact = "";
    step.drop();

    const askForCode = async () => {
      if (!["email", "callcheck", "phone"].includes(channel))
        throw new Error("Этот способ пока не подключён в локальном демо. Платные СМС и звонки не отправляются.");
      // Started before the request, because what it returns is sent along. It may return nothing,
      // and then the body gets no extra fields.
      const sms = step.sms.start({ channel, contact, enabled: smsRetriever });
      const consents = consentRecord(true, true);
      const body = { channel, contact, purpose: "login", enrollment: mode, nickname, consents, ...sms };
      const answer = await call("request", body);
      const now = form.choice();
      const isSame = now?.channel === channel && keyOf(now) === keyOf(chosen);
      if (!isSame || (nickname !== undefined && nickname !== form.nickname()))
        throw new Error("Данные изменились. Повторите запрос для нужного контакта.");
      const reply = readChallenge(answer);
      if (channel === "callcheck") {
        // The challenge has to be stored before the watch starts, which asks the step for the
        // remaining time.
        step.beginCall(reply);
        show("call");
        tell("Ожидаем подтверждение звонка от сервиса…");
        watchCall(reply.challenge);
      } else {
        const source = channel === "phone" ? "Код из СМС" : "Код из письма";
        const length = step.begin(reply);
        // Russian needs "цифры" after 4 and "цифр" after 8.
        tell(`${source}: ${length} ${length === 4 ? "цифры" : "цифр"}.`);
        showCodeField(source);
        if (sms) step.sms.bind(sms.smsAttempt, reply.challenge, contact);
      }
      waits.follow();
    };
    await runRequest(askForCode, (error) => {
      // Uses the key of the contact that was sent, not of the one now in the form, so the pause
      // lands on the right contact.
      step.sms.cancel();
      if (!waits.takeRequestRefusal(keyOf(chosen), error)) fail(error);
    });
  }

  function showCodeField(source: string): void {
    say("codeLabel", source);
    show("code");
    // Comes after show, because a hidden field can't take the focus.
    part("code").focus();
  }

  async function requestRecovery(): Promise<void> {
    if (!recovery.canAsk()) return;
    step.sms.cancel();
    recoveryContact = recovery.key();
    const askForRecovery = async () => {
      const reply = await recovery.ask();
      // The call and the earlier state are given up only after the server has answered, so a
      // failed request doesn't turn the page into a recovery.
      callWatch.stop();
      step.begin(reply);
      recovering = true;
      recoveryContact = reply.contact;
      say("authHeading", "Восстановление доступа");
      tell("Если эта почта ранее подтверждена, на неё отправлен код. Введите код из письма.");
      showCodeField("Код из письма");
      waits.follow();
    };
    await runRequest(askForRecovery, (error) => {
      if (!waits.takeRequestRefusal(recoveryContact, error)) fail(error);
    });
  }

  async function checkCode(): Promise<void> {
    // Taken before the request, so a refusal counts for the contact whose code was checked.
    const key = contactKey();
    if (pending || waits.pausesCode(key) || !step.accepts()) return;
    // goOn is part of the work, so the page stays pending through the steps that it awaits.
    const verifyCode = async () =>
      goOn(readVerifyResult(await call("verify", { challenge: step.challenge, code: step.code })));
    await runRequest(verifyCode, (error) => {
      if (!waits.takeCodeRefusal(key, error)) fail(error);
    });
  }

  function backToStart(): void {
    // The watch stops first; a call confirmed later would otherwise carry the user on from the
    // first form. The fields keep their values.
    callWatch.stop();
    step.drop();
    clearLines();
    show("start");
    update();
  }

  function switchMode(next: Mode): void {
    // Does nothing during a request or when the PIN step refuses to be reset. The reset is tried
    // only if no request is running.
    if (pending || !pin.reset()) return;
    mode = next;
    recovering = false;
    recoveryContact = "";
    form.requireNickname(mode === "register");
    say("authHeading", mode === "register" ? "Регистрация" : "Войти");
    part("registerMode").setAttribute("aria-pressed", String(mode === "register"));
    part("loginMode").setAttribute("aria-pressed", String(mode === "login"));
    // Comes last, because its update has to see the new mode and nickname rule.
    backToStart();
  }

  function bindPage(): void {
    const actions = { start: requestCode, verify: checkCode, recoverStart: requestRecovery, pinVerify: submitPin };
    for (const [id, action] of Object.entries(actions))
      part(id).addEventListener("submit", (event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        action();
      });
    part("registerMode").onclick = () => switchMode("register");
    part("loginMode").onclick = () => switchMode("login");
    part("pinBack").onclick = () => switchMode("login");
    part("callBack").onclick = backToStart;
    part("back").onclick = () => {
      // A recovery has changed the heading and the shared flags, so the way back goes through
      // switchMode, which also checks for a running request.
      if (recovering) switchMode("login");
      else if (!pending) backToStart();
    };
    part("start").addEventListener("input", ({ target }) => {
      update(); // first, because it may choose another channel
      // A nickname or a consent doesn't change the contact, so it leaves a text message that is
      // awaited and the reserve address alone.
      if (!(target instanceof Element && target.matches("#phone, #email, #country, #channel"))) return;
      step.sms.cancel();
      recoveryContact = "";
      waits.follow();
    });
    part("recoverStart").addEventListener("input", () => {
      recoveryContact = recovery.key();
      waits.follow();
    });

    life.own(pin.dispose);
    life.listen(window, "focus", pin.refresh);
    life.listen(window, "pageshow", ({ persisted }) => {
      pin.refresh();
      // The watch was stopped when the page was hidden. It resumes only for a call that is still
      // on the screen.
      if (persisted && step.challenge && !part("callPanel").hidden) watchCall(step.challenge);
    });
    life.listen(window, "pagehide", ({ persisted }) => {
      callWatch.stop();
      step.sms.cancel();
      if (!persisted) life.end();
    });
    life.listen(window, "quilba-sms-code", (event) => step.sms.receive(event.detail));
  }

  // Can run again: after a failure it is repeated when the server is reachable. A reply of the
  // wrong shape throws, and so takes the same path as a missing network.
  async function loadChannels(): Promise<void> {
    const config = await call("config");
    if (!isRecord(config)) throw new Error("no channels");
    smsRetriever = config.smsRetriever === true;
    form.setChannels(config);
    if (part("error").textContent === noChannels) say("error", "");
    update();
  }

  bindPage();
  // Registration is the state that the page starts in, so only signing in needs a switch.
  if (beginsWithSignIn(address)) {
    switchMode("login");
    // Loaded only for those who may come from an ended session. If it fails, the form works
    // without the explanation.
    import("./ended-session").then(({ explainEndedSession }) => explainEndedSession()).catch(unheard);
  }
  // Sets the buttons before any reply has come, so the form doesn't depend on the network for its
  // first state.
  update();
  loadChannels().catch(() => {
    say("error", noChannels);
    whenReachable(life, loadChannels, { fetcher });
  });
  fillCountrySelect(part<HTMLSelectElement>("country"), { fetcher })
    .catch(() => say("error", noCountries))
    .finally(update);
}
