// @ts-nocheck AssemblyScript, which has a compiler of its own

export {
  vx_wallet_claim_fee_max,
  vx_wallet_expiring,
  vx_wallet_fee_high,
  vx_wallet_msat_down,
  vx_wallet_msat_up,
  vx_wallet_sat_to_msat,
} from './amounts'
/**
 * The rules by which the wallet moves money, as a module of their own. Texts come through the scratch area, and answers
 * of several parts lie in the two areas for results. Amounts are whole satoshis, times seconds, unless a name says more.
 */
export {
  vx_wallet_core_version,
  vx_wasm_out_s64_ptr,
  vx_wasm_out_u8_ptr,
  vx_wasm_scratch_cap,
  vx_wasm_scratch_ptr,
} from './areas'
export { vx_wallet_backup_card, vx_wallet_backup_newer } from './backup'
export { vx_wallet_bolt11_verify } from './invoice'
export { vx_wallet_cashapp_page, vx_wallet_moonpay_page } from './pages'
export { vx_wallet_es_admit_payout, vx_wallet_es_admit_three_leg_split, vx_wallet_es_receipt_truthful } from './payouts'
export { vx_wallet_flow_step, vx_wallet_may_send } from './sending'
export {
  vx_wallet_limit_local,
  vx_wallet_rpc_http_status,
  vx_wallet_rpc_spend_admit,
  vx_wallet_rpc_writes_receipt,
  vx_wallet_wb_status,
  vx_wallet_wb_value,
} from './spending'
export { vx_wallet_wp_p2mr_sweep, vx_wallet_wp_status } from './sweep'
