/*
 * Turns what the shell reports about background work into sentences for the user. The battery line
 * is there in every case; a background restriction goes in front of it, and the standby category
 * with its advice comes after. Only real booleans count as a yes or no, so a missing field gives
 * the "не удалось проверить" text or no line.
 */
import type { IncomingCallDisplayStatus } from "./call-display-status";

const buckets = new Map<unknown, string>([
  [5, "освобождено от категории ожидания"],
  [10, "активное"],
  [20, "часто используемое"],
  [30, "используемое время от времени"],
  [40, "редко используемое"],
  [45, "ограниченное"],
  [50, "ещё не использовалось"],
]);

function batteryLine(isExempt: unknown): string {
  if (isExempt === true) return "QUILBA исключён из оптимизации батареи. Это не подтверждает доставку входящих.";
  if (isExempt === false)
    return "Оптимизация батареи включена. При задержках входящих проверьте фоновую работу QUILBA в настройках Android.";
  return "Состояние оптимизации батареи не удалось проверить в этой сборке.";
}

/** Describes what Android lets the app do while it is closed. */
export function backgroundDiagnosticLines({
  backgroundRestricted,
  batteryOptimizationExempt,
  appStandbyBucket: bucket,
}: IncomingCallDisplayStatus): string[] {
  const lines = [batteryLine(batteryOptimizationExempt)];
  if (backgroundRestricted === true)
    lines.unshift("Android ограничивает фоновую работу QUILBA. Проверьте настройки батареи приложения.");
  const name = buckets.get(bucket);
  if (name) lines.push(`Категория фоновой активности Android: ${name}.`);
  // With no restriction reported, bucket 20 gives two lines, battery and category; bucket 40 gives
  // these two and the advice.
  if (bucket === 40 || bucket === 45)
    lines.push(
      "Android может откладывать фоновую работу. После возврата в приложение проверьте входящие на заблокированном экране.",
    );
  return lines;
}
