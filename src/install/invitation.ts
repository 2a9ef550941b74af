import { encode } from "uqr";
import { reportFault } from "../kit/faults";
import { fill, html } from "../kit/html";
import { isAbort } from "../kit/records";

/** The invitation: the address of the download page, to be sent, copied or held before a friend's camera. */

const part = <Kind extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as Kind;

/** The side of an eye: three of them stand in the corners and tell the camera where the code is. */
const eye = 7;

/** The QR code. Its eyes are rings with a dot, like the logo. */
function drawCode(address: string) {
  const { data, size } = encode(address, { ecc: "M", border: 0 });
  const isEye = (x: number, y: number) => (x < eye && (y < eye || y >= size - eye)) || (x >= size - eye && y < eye);
  const path = data.flatMap((row, y) => row.map((isDark, x) => (isDark && !isEye(x, y) ? `M${x} ${y}h1v1h-1z` : "")));
  const eyes = [
    [0, 0],
    [size - eye, 0],
    [0, size - eye],
  ] as const;
  return html`<svg class="qr" role="img" aria-label="QR-код приглашения" viewBox="-4 -4 ${size + 8} ${size + 8}">
    <path shape-rendering="crispEdges" d="${path.join("")}"/>
    ${eyes.map(([x, y]) => html`<rect x="${x + 0.5}" y="${y + 0.5}" width="6" height="6" rx="2.2"/><circle cx="${x + 3.5}" cy="${y + 3.5}" r="1.6"/>`)}</svg>`;
}

export function mountInvitation(): void {
  const address = new URL("/download.html", location.origin).href;
  const field = part<HTMLInputElement>("inviteLink");
  const showStatus = (text: string) => {
    part("status").textContent = text;
  };
  field.value = address;
  fill(part("inviteCode"), drawCode(address));

  part("copy").onclick = async () => {
    try {
      await navigator.clipboard.writeText(address);
      showStatus("Ссылка скопирована. Отправьте её другу.");
    } catch (error) {
      reportFault(error);
      field.select();
      showStatus("Выделенная ссылка готова для копирования.");
    }
  };

  part("share").onclick = async () => {
    try {
      if (navigator.share !== undefined) {
        const text = "Присоединяйся к Квилба! Выбери Windows, Mac, Android или iPhone на одной странице.";
        await navigator.share({ title: "Квилба", text, url: address });
      } else {
        await navigator.clipboard.writeText(address);
        showStatus("Ссылка скопирована. Отправьте её другу.");
      }
    } catch (error) {
      if (!isAbort(error)) showStatus("Скопируйте адрес этой страницы и отправьте другу.");
    }
  };
}
