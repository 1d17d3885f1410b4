/** Where the time of a card goes. */
export interface CardTimeDestination {
  destination: "teamwork" | "clockify" | "marrowby" | null;
  /** Logged without a question when the card is completed. */
  auto: boolean;
}

export interface TimeDestinations {
  /** For cards with a ticket of the ticket service. */
  withTicket: CardTimeDestination;
  withoutTicket: CardTimeDestination;
  autoLog: boolean;
  configUnreadable: boolean;
  /** Why it can't be told whether the ticket service is one; null when it can. */
  marrowbyUnknown: string | null;
}

export async function cardDestinations(): Promise<TimeDestinations> {
  const nowhere: CardTimeDestination = { destination: null, auto: false };
  return {
    withTicket: nowhere,
    withoutTicket: nowhere,
    autoLog: false,
    configUnreadable: false,
    marrowbyUnknown: null,
  };
}
