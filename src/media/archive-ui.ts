/*
 * Runs the archive form: the pressed button chooses a way, the chosen file and password go through
 * it, and the result is offered for saving. Both directions share one function, which takes what
 * differs from a table. Failures of any step are thrown and end up in the submit handler, which
 * shows them in the same place as progress and success. The buttons stay disabled while a file is
 * being worked on.
 */
import { serveByEar } from "../forms/by-ear";
import { isAbort, messageOf } from "../kit/records";
import { decryptArchive, encryptArchive, extraBytes, MAX_BYTES } from "./archive-crypto";
import { saveBlob } from "./save-blob";

/** The page of the personal archive, which turns a file into an archive and back. Nothing leaves the device. */

const archiveEnd = /\.quilba$/i;

/**
 * The keys must equal the values of the two submit buttons. isNew asks for the password to be
 * repeated, since a mistyped one would make the archive impossible to open.
 */
const ways = {
  encrypt: {
    isNew: true,
    most: MAX_BYTES,
    work: encryptArchive,
    nameOf: (name: string) => `${name}.quilba`,
    prepared: "Архив подготовлен к скачиванию.",
    advice: "Проверьте сохранение файла и восстановление, затем загрузите его в своё облако.",
  },
  decrypt: {
    isNew: false,
    most: MAX_BYTES + extraBytes,
    work: decryptArchive,
    // "a.txt.quilba" becomes "a.txt", a name without the ending stays, and a bare ".quilba" would
    // leave nothing, so it gets a name of its own.
    nameOf: (name: string) => name.replace(archiveEnd, "") || "restored.bin",
    prepared: "Файл расшифрован и подготовлен к скачиванию.",
    advice: "Проверьте его содержимое.",
  },
};

const form = document.querySelector("#archiveForm") as HTMLFormElement;
const result = document.querySelector("#result") as HTMLElement;
const field = (name: string) => form.elements.namedItem(name) as HTMLInputElement;

function enable(isEnabled: boolean): void {
  for (const button of form.querySelectorAll("button")) button.disabled = !isEnabled;
}

/** Enter presses the first button of a form: with an archive chosen it is the one that opens it. */
function putMeantFirst(): void {
  // With no file chosen the name is empty and encrypting comes first.
  const meant = archiveEnd.test(field("file").files?.[0]?.name ?? "") ? "decrypt" : "encrypt";
  const [first, second] = form.querySelectorAll("button");
  if (!first || !second || first.value === meant) return;
  // Moves the existing button instead of copying it. The classes change places too, so the look
  // follows the order.
  first.before(second);
  first.className = "secondary";
  second.className = "";
}

function showResult(text: string, isFailure = false): void {
  result.textContent = text;
  result.className = isFailure ? "form-error error" : "";
  result.scrollIntoView({ block: "nearest" });
}

async function makeFile({ isNew, most, work, nameOf, prepared, advice }: (typeof ways)["encrypt"]): Promise<void> {
  const [file] = field("file").files ?? [];
  const password = field("password").value;
  // Checked before the file is read into memory. A missing file gets the same message as one that
  // is too large.
  if (!file || file.size > most) throw new Error("Выберите файл в пределах лимита 25 МиБ");
  if (isNew && password !== field("confirm").value) throw new Error("Пароли не совпадают");
  showResult("Обрабатываем на устройстве…");
  const bytes = await file.arrayBuffer().catch(() => {
    throw new Error("Не удалось прочитать файл. Выберите его ещё раз.");
  });
  const made = new File([await work(new Uint8Array(bytes), password)], nameOf(file.name), {
    type: "application/octet-stream",
  });
  const isSaved = await saveBlob(made, made.name, showResult);
  showResult(`${isSaved ? `${made.name} · Сохранено в выбранную вами папку.` : prepared} ${advice}`);
  // Reached only on success, so after a failure or a cancelled saving the passwords remain for
  // another try.
  field("password").value = "";
  field("confirm").value = "";
}

serveByEar();
form.onsubmit = async (event) => {
  event.preventDefault();
  // A submission without a button has no submitter and is ignored.
  const pressed = event.submitter instanceof HTMLButtonElement ? event.submitter.value : "";
  if (pressed !== "encrypt" && pressed !== "decrypt") return;
  enable(false);
  form.ariaBusy = "true";
  try {
    await makeFile(ways[pressed]);
  } catch (error) {
    // Cancelling the saving arrives as an abort, which is told without the look of an error.
    showResult(isAbort(error) ? "Сохранение отменено." : messageOf(error), !isAbort(error));
  }
  form.ariaBusy = null;
  enable(true);
};
field("file").onchange = putMeantFirst;
// submitted before this script runs, the form would put the password into the page's address
enable(true);
