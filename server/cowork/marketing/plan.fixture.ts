/** An agent's answer if all channels were requested. */
export const SAMPLE_PLAN = {
  title: "Brightside Dental: 90 days to a full calendar",
  executiveSummary:
    "Brightside has the best reviews in town and too few people who know it. This plan turns 480 happy patients into the loudest channel there is, and fills the two quiet days of the week first.",
  positioning: "The dentist that nervous people recommend to other nervous people.",
  differentiators: [
    {
      title: "Same-week appointments",
      description: "Nobody waits with a toothache. 9 of 10 are seen within 3 days.",
    },
    {
      title: "One price, said first",
      description: "Every treatment has its price on the wall and on the site.",
    },
    {
      title: "Calm by design",
      description: "No drill sound in the waiting room, and a blanket for who wants one.",
    },
  ],
  cta: { label: "Book a strategy call", url: "https://agency.example/call" },
  personas: [
    {
      name: "Anxious Anna",
      description: "34, has put it off for four years.",
      needs: "To know exactly what will happen.",
    },
    {
      name: "Busy Ben",
      description: "41, two children, one free lunch break.",
      needs: "An appointment at 7:30.",
    },
    {
      name: "Careful Carla",
      description: "63, compares three offers.",
      needs: "A written price before she sits down.",
    },
  ],
  funnel: [
    {
      stage: "Awareness",
      goal: "People in Fairview hear the name from somebody they trust.",
      content: ["Patient stories, 30 seconds each", "A neighbourhood guide to first visits"],
      channels: ["Instagram", "Local radio"],
      kpi: "40,000 people reached a month",
    },
    {
      stage: "Consideration",
      goal: "They find a price and a face.",
      content: ["Price list", "Meet the team"],
      channels: ["Website", "Search"],
      kpi: "1,200 visits to the price list",
    },
    {
      stage: "Decision",
      goal: "They book without a phone call.",
      content: ["Two-tap booking"],
      channels: ["E-mail"],
      kpi: "90 bookings a month",
    },
  ],
  contentPillars: [
    {
      name: "Nothing hurts",
      description: "What a visit feels like, told by those who were afraid of it.",
      channels: ["Instagram", "Blog"],
      formats: ["Reel", "Story"],
      cadence: "Twice a week",
      sampleTitles: ["I cried in the car. Then I went in.", "What the chair sounds like now"],
    },
    {
      name: "The price is the price",
      description: "One treatment, one number, no asterisk.",
      channels: ["Blog", "E-mail"],
      formats: ["Article"],
      cadence: "Weekly",
      sampleTitles: ["What a filling costs in Fairview"],
    },
    {
      name: "Small habits",
      description: "Two minutes that save an afternoon.",
      channels: ["Instagram"],
      formats: ["Carousel"],
      cadence: "Weekly",
      sampleTitles: ["Floss the ones you want to keep"],
    },
  ],
  sampleMaterials: [
    {
      type: "Email",
      channel: "Newsletter",
      headline: "You are due, and it's fine",
      body: "It has been a while. Nobody here will say so.\n\nPick a morning.",
    },
    {
      type: "Caption",
      channel: "Instagram",
      headline: "The quiet chair",
      body: "We measured it: 38 dB. That is a library.",
    },
    {
      type: "Ad",
      channel: "",
      headline: "Toothache? Thursday.",
      body: "Same-week appointments in Fairview.",
    },
  ],
  channels: {
    social: {
      strategy: "Short films with real patients, posted when people lie awake.",
      platforms: ["Instagram", "Facebook"],
      cadence: "4 posts a week",
      samplePosts: ["POV: you finally booked it", "Ask our hygienist anything"],
      imagePrompt: "A sunlit waiting room with one open book",
    },
    paid: {
      strategy: "Search first, since a toothache searches. Social for the two quiet days.",
      placements: ["Google Search", "Instagram Stories"],
      budgetSplit: "70 / 30",
      imagePrompt: "A phone on a kitchen table at dawn",
    },
    email: {
      strategy: "One kind reminder instead of five loud ones.",
      cadence: "Every second Tuesday",
      campaigns: ["Welcome back", "Before the holidays"],
      imagePrompt: "An open letter beside a cup of tea",
    },
    seo: {
      strategy: "Answer the three questions that everybody in Fairview types.",
      targetKeywords: ["dentist fairview", "emergency dentist near me", "filling cost"],
      contentThemes: ["Prices", "Fear", "Children"],
      imagePrompt: "A street corner with a small lit sign",
    },
  },
  adNetworks: [
    {
      network: "Google Search",
      objective: "Be there when it hurts.",
      budget: "$4,200",
      formats: ["Text", "Call"],
      targeting: "10 miles around Fairview, 7 am to 9 pm",
      sampleAd: { headline: "Dentist in Fairview, this week", body: "See the price before you sit down." },
    },
    {
      network: "Meta",
      objective: "Fill Tuesdays and Wednesdays.",
      budget: "$1,800",
      formats: ["Story"],
      targeting: "Parents within 6 miles",
      sampleAd: { headline: "7:30 is a good time", body: "In and out before school." },
    },
  ],
  keywordStrategy: {
    approach: "Own the words of one town before those of a state.",
    clusters: [
      {
        theme: "Urgent",
        intent: "Transactional",
        difficulty: "Medium",
        keywords: ["emergency dentist", "toothache fairview"],
      },
      {
        theme: "Price",
        intent: "Commercial",
        difficulty: "Low",
        keywords: ["filling cost", "cleaning price"],
      },
      {
        theme: "Fear",
        intent: "Informational",
        difficulty: "Low",
        keywords: ["dentist anxiety", "painless dentist"],
      },
    ],
  },
  blogPlan: {
    strategy: "Each article answers one question, and ends with one button.",
    cadence: "Weekly",
    posts: [
      { title: "What a filling costs in Fairview", intent: "Commercial", targetKeyword: "filling cost" },
      {
        title: "Four years without a dentist: what now?",
        intent: "Informational",
        targetKeyword: "dentist anxiety",
      },
      { title: "A toothache at night", intent: "Transactional", targetKeyword: "emergency dentist" },
    ],
  },
  siteContent: [
    { page: "Prices", purpose: "End the doubt.", sections: ["List", "Insurance", "Book"] },
    { page: "First visit", purpose: "Take the fear away.", sections: ["Film", "Steps"] },
  ],
  contentCalendar: [
    {
      period: "September",
      theme: "Back to school, back to the chair",
      items: ["7:30 campaign", "Film with Ben"],
    },
    { period: "October", theme: "Nothing to fear", items: ["Halloween without sugar shame", "Anna's story"] },
    {
      period: "November",
      theme: "Use it before it's gone",
      items: ["Insurance reminder", "Last open mornings"],
    },
  ],
  budget: {
    total: "$12,000",
    allocation: [
      { channel: "Paid media", amount: "$6,000", rationale: "Where a toothache looks first." },
      { channel: "Content", amount: "$4,000", rationale: "Three films, twelve articles." },
      { channel: "E-mail", amount: "$2,000", rationale: "The cheapest appointment is an old patient's." },
    ],
  },
  kpis: [
    { metric: "New patients in the quarter", target: "+1,250 leads" },
    { metric: "Bookings without a call", target: "60%" },
    { metric: "Cost for each new patient", target: "under $45" },
    { metric: "Reviews", target: "Best in town" },
  ],
  timeline: [
    { phase: "Listen", duration: "2 weeks", milestones: ["12 interviews", "Price list"] },
    { phase: "Build", duration: "4 weeks", milestones: ["Films", "Booking page"] },
    { phase: "Run", duration: "6 weeks", milestones: ["Search campaign", "Weekly numbers"] },
    { phase: "Prove", duration: "1 week", milestones: ["Report"] },
  ],
  heroImagePrompt: "Morning light through the window of a calm dental practice",
};

/** A proposal as a user types it, with gaps. */
export const SAMPLE_PROPOSAL = {
  overview: {
    promotion: "Whitening for two",
    locations: ["12 Main St, Fairview", "4 Lake Rd, Fairview"],
    narrative: "bring a friend, both pay less",
  },
  market: { narrative: "", competitors: [] },
  audience: { segments: [{ name: "Couples", why: "They decide together" }] },
  packages: [{ name: "Good", price: "$2,500", inclusions: ["$2,500 ad spend", "Report"] }],
  timelines: [{ phase: "Build", dates: "July", milestones: ["Landing page", "Ads"] }],
  strategy: { narrative: "search first", channels: [{ channel: "Search", budget: "$1,500" }] },
  creative: { approach: "warm, plain" },
};
