/*
 * Checks which buttons `bookingCard` gives to the owner and to the guest of a booking, depending
 * on its status.
 */
import { expect, test } from "vitest";
import { elementOf } from "../kit/html";
import { bookingCard } from "./bookings-page";
import type { RentalBooking } from "./rental-booking";

const stay: RentalBooking = {
  id: "b",
  listing: "l",
  owner: "anna",
  guest: "boris",
  guest_name: "Борис",
  title: "Дача",
  city: "Казань",
  start: "2026-12-30",
  end: "2027-01-02",
  status: "pending",
  total: 10_500,
};

// Each row holds a name, the account that looks, what differs from `stay`, and the button texts in
// their order. Closed dates have the owner as their own guest, so there is nobody to write to.
test.each<[string, string, Partial<RentalBooking>, string[]]>([
  [
    "the owner, asked for a stay",
    "anna",
    {},
    ["Подтвердить заявку", "Календарь объекта", "Написать арендатору", "Отменить бронирование"],
  ],
  ["the guest who asks", "boris", {}, ["Календарь объекта", "Написать арендодателю", "Отменить бронирование"]],
  ["the owner of closed dates", "anna", { status: "blocked", guest: "anna" }, ["Календарь объекта", "Открыть даты"]],
  [
    "the guest of a stay that was called off",
    "boris",
    { status: "cancelled" },
    ["Календарь объекта", "Написать арендодателю"],
  ],
])("what %s can do", (_, account, more, texts) => {
  // The tenant's name is expected exactly where the button for writing to him is.
  const card = elementOf(bookingCard({ ...stay, guest_name: "Борис", ...more }, account));
  // an owner has to know who wants to come
  expect(card.textContent.includes("Арендатор: Борис")).toBe(texts.includes("Написать арендатору"));
  const buttons = [...card.querySelectorAll("button")];
  expect(buttons.map(({ textContent }) => textContent)).toEqual(texts);
});
