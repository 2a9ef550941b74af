/** The parts of the browser that the page checks. An old browser on a phone lacks some of them. */
export interface Platform {
  crypto?: Partial<Crypto>;
  indexedDB?: IDBFactory;
  mediaDevices?: Partial<MediaDevices>;
}

function identifiersLine(crypto: Partial<Crypto> | undefined): string {
  // The stronger function wins when both are present. An object that has getRandomValues alone
  // falls through to the second sentence.
  if (crypto?.randomUUID) return "Генератор идентификаторов: стандартный";
  if (crypto?.getRandomValues) return "Генератор идентификаторов: совместимый защищённый режим";
  return "Генератор идентификаторов недоступен: требуется обновление WebView";
}

/**
 * A default steps in for undefined too, so passing `indexedDB: undefined` still checks the
 * browser's own. Presence alone is tested: nothing is opened and no permission is requested.
 */
export function webviewCapabilities({
  crypto = globalThis.crypto,
  indexedDB = globalThis.indexedDB,
  mediaDevices = navigator.mediaDevices,
}: Platform = {}): string[] {
  return [
    identifiersLine(crypto),
    `Шифрование черновиков: ${crypto?.subtle ? "доступно" : "недоступно"}`,
    `Локальное хранилище: ${indexedDB ? "поддерживается, запись проверяется отдельно" : "не поддерживается"}`,
    `Запрос камеры и микрофона: ${mediaDevices?.getUserMedia ? "поддерживается, разрешения проверяются отдельно" : "не поддерживается"}`,
  ];
}
